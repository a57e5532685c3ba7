-- At the sign-in service an agent's token may do whatever its person may. This keeps it from becoming that person.
--
-- Triggers on the service's tables read their rows as JSON and name no columns: one that the service later changes or drops
-- would stop its update, or every sign-in.

create or replace function private.is_agents(sign_in auth.sessions) returns boolean
language sql stable set search_path = '' as $$
  select to_jsonb(sign_in) ->> 'oauth_client_id' is not null
$$;

-- After a code the service gives an agent a token that doesn't name it any more. Its sign-in still does.
create or replace function private.person() returns uuid
language sql stable security definer set search_path = '' as $$
  select sign_in.user_id
  from auth.sessions sign_in
  where sign_in.id = private.live_sign_in()
    and not private.is_agents(sign_in)
    and (
      auth.jwt() ->> 'aal' = 'aal2'
      or not exists (select from auth.mfa_factors where user_id = auth.uid() and status = 'verified')
    )
$$;

-- With an authenticator of its own it would lock out a person who has none. Refused here, that one isn't kept either.
create or replace function private.keep_agent_without_code() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  level text := to_jsonb(new) ->> 'aal';
begin
  if level <> 'aal1' and level is distinct from to_jsonb(old) ->> 'aal' and private.is_agents(new) then
    raise exception 'Agents enter no codes.';
  end if;
  return new;
end
$$;
create or replace trigger keep_agent_without_code before update on auth.sessions
for each row execute function private.keep_agent_without_code();

-- An agent's token, and for an hour its ID token, can let agents in at the service. Only those that a person allowed get a
-- sign-in, and each time the one before ends.
create or replace function private.claim_agent_login() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  client uuid := to_jsonb(new) ->> 'oauth_client_id';
begin
  if client is null then
    return null;
  end if;
  update public.user_state set version = version + 1 where user_id = new.user_id;
  update public.agent_logins
  set session_id = new.id, claimed_at = now()
  where (user_id, id) = (
    select user_id, id
    from public.agent_logins login
    where user_id = new.user_id and client_id = client and session_id is null and private.stands(login)
      -- The service holds the request that it answers. Another agent may have made it, to take this one's place.
      and not exists (
        select from auth.oauth_authorizations
        where xmax = pg_current_xact_id()::xid and authorization_id <> login.authorization_id
      )
    order by approved_at desc
    limit 1
  );
  if not found then
    raise exception 'Nobody allowed this agent.';
  end if;
  delete from auth.sessions
  where user_id = new.user_id and id in (
    select session_id from public.agent_logins where user_id = new.user_id and client_id = client and session_id <> new.id
  );
  return null;
end
$$;

-- Whoever signs in with Google has no password. Setting the first one takes none, and ends all other sign-ins: if only an
-- agent's is left, or none right after one signed in, an agent set it.
create or replace function private.keep_first_password() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if not exists (select from auth.sessions sign_in where user_id = new.id and not private.is_agents(sign_in)) and (
    exists (select from auth.sessions where user_id = new.id)
    or exists (select from public.agent_logins where user_id = new.id and claimed_at > now() - interval '2 hours')
  ) then
    raise exception 'Agents set no password.';
  end if;
  return null;
end
$$;
do $$
begin
  if not exists (select from pg_trigger where tgname = 'keep_first_password') then
    create constraint trigger keep_first_password after update on auth.users
    deferrable initially deferred for each row
    when (
      coalesce(to_jsonb(old) ->> 'encrypted_password', '') = '' and to_jsonb(new) ->> 'encrypted_password' <> ''
    )
    execute function private.keep_first_password();
  end if;
end
$$;

-- Even with "Manual linking" off, whoever is signed in can add somebody's Google sign-in by its ID token: an agent could let its
-- own in as the person. One of the person's address is theirs, and the service adds it by itself.
create or replace function private.keep_own_identities() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  identity jsonb := to_jsonb(new);
begin
  if identity ->> 'provider' not in ('email', 'phone') and exists (
    select from auth.users person
    where id = new.user_id and lower(to_jsonb(person) ->> 'email') <> coalesce(lower(identity #>> '{identity_data,email}'), '')
  ) then
    raise exception 'That account has another e-mail address.';
  end if;
  return new;
end
$$;
create or replace trigger keep_own_identities before insert on auth.identities
for each row execute function private.keep_own_identities();

-- Every token carries the person's profile, and a host's cookies the names of their authenticators too. With long ones no
-- request gets through any more. One that was longer before may shrink.
create or replace function private.size_in_token(value jsonb) returns integer
language sql immutable set search_path = '' as $$
  -- The service writes each of these as six letters.
  select octet_length(regexp_replace(value::text, '[<>&\u2028\u2029]', '------', 'g'))
$$;

-- The profile as the next sign-in by Google leaves it: that would be refused if an agent could fill the profile up before.
create or replace function private.profile_to_come(person jsonb) returns jsonb
language sql stable security definer set search_path = '' as $$
  select (person -> 'raw_user_meta_data') || coalesce(jsonb_object_agg(key, value), '{}')
  from auth.identities identity, jsonb_each(to_jsonb(identity) -> 'identity_data')
  where user_id = (person ->> 'id')::uuid
$$;
create or replace function private.keep_profile_short() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if private.size_in_token(private.profile_to_come(to_jsonb(new)))
    > greatest(2000, private.size_in_token(private.profile_to_come(to_jsonb(old))))
  then
    raise exception 'That profile is too long.';
  end if;
  return new;
end
$$;
create or replace trigger keep_profile_short before update on auth.users
for each row execute function private.keep_profile_short();

create or replace function private.keep_name_short() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if private.size_in_token(to_jsonb(new) -> 'friendly_name')
    > greatest(length('""') + 100, private.size_in_token(to_jsonb(old) -> 'friendly_name'))
  then
    raise exception 'That name is too long.';
  end if;
  return new;
end
$$;
create or replace trigger keep_name_short before insert or update on auth.mfa_factors
for each row execute function private.keep_name_short();

-- What got in before, or raised itself by an authenticator: it could go on to remove and add them.
delete from auth.sessions sign_in
where private.is_agents(sign_in) and (
  to_jsonb(sign_in) ->> 'aal' <> 'aal1'
  or not exists (select from public.agent_logins where session_id = sign_in.id and revoked_at is null)
);

call private.give_out();
