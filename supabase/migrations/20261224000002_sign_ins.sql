-- Who is asking. A token holds for an hour, so whether its sign-in still stands is looked up.
--
-- `person`, `member`, `controller`, `confirmed` and `requester` each give the signed-in user if this sign-in is good for
-- what the name says, else null: a rule compares a row's owner with the answer.

-- Not open to the row interface.
create schema private;

create function private.live_sign_in() returns uuid
language sql stable security definer set search_path = '' as $$
  select id
  from auth.sessions
  where id = (auth.jwt() ->> 'session_id')::uuid
    and user_id = auth.uid()
    and (not_after is null or not_after > now())
$$;

-- A person who has finished signing in: with a code, if the account has an authenticator.
create function private.person() returns uuid
language sql stable security definer set search_path = '' as $$
  select auth.uid()
  where private.live_sign_in() is not null
    and auth.jwt() ->> 'client_id' is null
    and (
      auth.jwt() ->> 'aal' = 'aal2'
      or not exists (select from auth.mfa_factors where user_id = auth.uid() and status = 'verified')
    )
$$;

-- The login of the agent that asks. An agent's token can let further agents in at the service, so one counts only if a
-- person approved it here.
create function private.agent_login() returns public.agent_logins
language sql stable security definer set search_path = '' as $$
  select *
  from public.agent_logins
  where session_id = private.live_sign_in() and user_id = auth.uid() and revoked_at is null
$$;

-- A person or a connected agent.
create function private.member() returns uuid
language sql stable security definer set search_path = '' as $$
  select coalesce(private.person(), (private.agent_login()).user_id)
$$;

-- A person who may control computers. An authenticator added since this sign-in doesn't count: whoever found the planner
-- open could have added it.
create function private.controller() returns uuid
language sql stable security definer set search_path = '' as $$
  select private.person()
  from auth.sessions sign_in
  join auth.mfa_factors factor on factor.id = sign_in.factor_id
  where sign_in.id = private.live_sign_in()
    and auth.jwt() ->> 'aal' = 'aal2'
    and factor.status = 'verified'
    and factor.factor_type in ('totp', 'webauthn')
    and factor.created_at < sign_in.created_at
$$;

-- Whether the person did one of these within the last five minutes, or anything that confirms a sign-in.
create function private.confirmed_by(methods text[] default null) returns boolean
language sql stable set search_path = '' as $$
  select exists (
    select
    from jsonb_to_recordset(auth.jwt() -> 'amr') step (method text, timestamp bigint)
    where (methods is null or method = any (methods))
      and to_timestamp(timestamp) > now() - interval '5 minutes'
  )
$$;

-- A person who may control computers and has just entered a code.
create function private.confirmed() returns uuid
language sql stable security definer set search_path = '' as $$
  select private.controller()
  where private.confirmed_by('{totp,mfa/totp,webauthn,mfa/webauthn}')
$$;
alter table launch_requests alter fresh_code set default private.confirmed() is not null;

-- Whoever may ask computers for something. An agent may if its person might when letting it in.
create function private.requester() returns uuid
language sql stable security definer set search_path = '' as $$
  select coalesce(private.controller(), case when login.can_control_computers then login.user_id end)
  from private.agent_login() login
$$;

-- Whether a person is at the computer whose agent asks. It may have signed in again since.
create function private.asked_here(ask public.session_asks) returns boolean
language sql stable security definer set search_path = '' as $$
  select private.person() = ask.user_id and private.live_sign_in() in (
    select ask.sign_in_id
    union all
    select session_id from public.devices where user_id = ask.user_id and id = ask.device_id and revoked_at is null
  )
$$;
