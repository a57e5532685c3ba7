-- What the planner asks for in one step. Row rules don't bind these functions: each looks who is asking.

-- Refuses whoever isn't good enough, in words that make the planner ask for a code.
create function private.required(member uuid) returns uuid
language plpgsql set search_path = '' as $$
begin
  if member is null then
    raise exception 'Finish signing in with your two-factor code first.' using errcode = 'insufficient_privilege';
  end if;
  return member;
end
$$;

-- Computers

create function public.can_control_computers() returns boolean
language sql stable security definer set search_path = '' as $$
  select private.requester() is not null
$$;

-- Asked again by the same sign-in, as after an answer that got lost, it gives the same computer.
create function public.register_device(device_name text, device_platform text) returns uuid
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.controller());
  sign_in uuid := private.live_sign_in();
  device uuid;
begin
  select id into device from public.devices
  where user_id = owner and session_id = sign_in and revoked_at is null;
  if device is null then
    insert into public.devices (user_id, name, platform, session_id, is_default)
    values (owner, device_name, device_platform, sign_in, not exists (
      select from public.devices where user_id = owner and is_default
    ))
    returning id into device;
  end if;
  return device;
end
$$;

-- A computer that signs in again goes on as the one it was.
create function public.claim_device(device uuid) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.controller());
begin
  update public.devices
  set session_id = private.live_sign_in()
  where user_id = owner and id = device and revoked_at is null;
  if not found then
    raise exception 'That computer isn''t signed in to Tavrenly.';
  end if;
end
$$;

create function public.revoke_device(device uuid) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  sign_in uuid;
begin
  update public.devices
  set revoked_at = now(), is_default = false
  where user_id = owner and id = device and revoked_at is null
  returning session_id into sign_in;
  if not found then
    raise exception 'That computer isn''t signed in to Tavrenly.';
  end if;

  -- Nobody is left to take these up.
  update public.launch_requests set status = 'expired'
  where user_id = owner and device_id = device and status = 'pending';
  update public.folder_requests set status = 'expired'
  where user_id = owner and device_id = device and status = 'pending';
  update public.task_note_requests set status = 'expired'
  where user_id = owner and device_id = device and status in ('pending', 'dispatched');
  update public.session_asks set status = 'expired'
  where user_id = owner and device_id = device and status = 'pending';

  delete from auth.sessions where id = sign_in and user_id = owner;
end
$$;

-- Agents

-- An agent that doesn't take its login up at once never will: its code at the service has run out.
create function private.stands(login public.agent_logins) returns boolean
language sql stable security definer set search_path = '' as $$
  select login.revoked_at is null and case
    when login.session_id is null then login.approved_at > now() - interval '10 minutes'
    else exists (select from auth.sessions where id = login.session_id)
  end
$$;

create function public.connected_agents()
returns table (id uuid, client_name text, approved_at timestamptz, claimed_at timestamptz)
language sql stable security definer set search_path = '' as $$
  select login.id, login.client_name, login.approved_at, login.claimed_at
  from public.agent_logins login
  where login.user_id = private.person() and private.stands(login)
  order by login.approved_at
$$;

-- Also for a request that the service let through by itself, since it knows the agent from before.
create function public.approve_agent_login(request_id text) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  request record;
  login uuid;
begin
  select asked.authorization_id, asked.client_id, client.client_name, asked.redirect_uri into request
  from auth.oauth_authorizations asked
  join auth.oauth_clients client on client.id = asked.client_id
  where asked.authorization_id = request_id
    and coalesce(asked.user_id, owner) = owner
    and asked.status in ('pending', 'approved')
    and asked.expires_at > now();
  if not found then
    raise exception 'That sign-in request has expired.';
  end if;

  insert into public.agent_logins (user_id, authorization_id, client_id, client_name, can_control_computers)
  values (
    owner,
    request.authorization_id,
    request.client_id,
    coalesce(request.client_name, ''),
    private.controller() is not null
  )
  on conflict (user_id, authorization_id) do update set can_control_computers = excluded.can_control_computers
  returning id into login;
  return jsonb_build_object('redirect_uri', request.redirect_uri, 'login', login);
end
$$;

create function public.revoke_agent_login(login uuid) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  sign_in uuid;
begin
  update public.agent_logins agent
  set revoked_at = now()
  where user_id = owner and id = login and private.stands(agent)
  returning session_id into sign_in;
  if not found then
    raise exception 'That agent is already disconnected.';
  end if;
  delete from auth.sessions where id = sign_in and user_id = owner;
end
$$;
