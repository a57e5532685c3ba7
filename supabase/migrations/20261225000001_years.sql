-- The second version. This file and later ones can be run twice.

-- Whoever is changing something comes first, and all others wait until every file has run. Tables that were taken only as
-- they are needed could be those for which somebody waits who holds the next one: one of the two would fail.
do $$
declare
  before text := current_setting('lock_timeout');
  tables text := (
    select string_agg(format('%I.%I', schemaname, tablename), ', ')
    from pg_tables
    where schemaname = 'public' or (schemaname = 'auth' and tablename in ('users', 'mfa_factors', 'sessions'))
  );
begin
  perform set_config('lock_timeout', '50ms', true);
  loop
    begin
      execute format('lock table %s in access exclusive mode', tables);
      exit;
    exception when lock_not_available then
      -- Those taken so far are free again: whoever waited for one goes on.
    end;
  end loop;
  perform set_config('lock_timeout', before, true);
end
$$;

-- Whose sign-in may do what

-- Whether an authenticator older than the sign-in has proven it last. Its row is read as JSON: the trigger below would
-- refuse every sign-in if the service once left that column out.
create or replace function private.proven(sign_in auth.sessions) returns boolean
language sql stable set search_path = '' as $$
  select exists (
    select from auth.mfa_factors
    where id = (to_jsonb(sign_in) ->> 'factor_id')::uuid
      and status = 'verified' and factor_type::text in ('totp', 'webauthn')
      and created_at < sign_in.created_at
  )
$$;

-- A sign-in that such a one has proven once stays good for computers: the service only remembers the last.
do $$
begin
  if to_regclass('private.proven_sign_ins') is null then
    create table private.proven_sign_ins (
      sign_in_id uuid primary key references auth.sessions on delete cascade
    );
    -- Those from before: nobody adds an authenticator beside an older one without a code of that one.
    insert into private.proven_sign_ins
    select sign_in.id
    from auth.sessions sign_in
    join auth.mfa_factors last on last.id = sign_in.factor_id and last.factor_type in ('totp', 'webauthn')
    where sign_in.aal = 'aal2' and exists (
      select from auth.mfa_factors
      where user_id = sign_in.user_id and status = 'verified' and factor_type in ('totp', 'webauthn')
        and created_at < sign_in.created_at
    );
  end if;
end
$$;

create or replace function private.note_proof() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if private.proven(new) then
    insert into private.proven_sign_ins values (new.id) on conflict do nothing;
  end if;
  return null;
end
$$;
create or replace trigger note_proof after insert or update on auth.sessions
for each row execute function private.note_proof();

create or replace function private.controller() returns uuid
language sql stable security definer set search_path = '' as $$
  select private.person()
  from auth.sessions sign_in
  join private.proven_sign_ins on sign_in_id = id
  -- The token holds for an hour after the service has lowered its sign-in.
  where id = private.live_sign_in() and aal = 'aal2' and auth.jwt() ->> 'aal' = 'aal2'
$$;

create or replace function private.confirmed() returns uuid
language sql stable security definer set search_path = '' as $$
  select private.controller()
  from auth.sessions sign_in
  where id = private.live_sign_in() and private.proven(sign_in)
    and private.confirmed_by('{totp,mfa/totp,webauthn,mfa/webauthn}')
$$;

-- Whether a person is at the computer whose agent asks.
create or replace function private.asked_here(ask public.session_asks) returns boolean
language sql stable security definer set search_path = '' as $$
  select private.person() = ask.user_id and private.live_sign_in() = ask.sign_in_id
$$;

-- A computer that signs in again goes on as the one it was, also after it was signed out from elsewhere. `before` is the
-- sign-in with which it last did so: planners of the first version give none.
drop function if exists public.claim_device(uuid);
create or replace function public.claim_device(device uuid, before uuid default null) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.controller());
  sign_in auth.sessions := (select one from auth.sessions one where id = private.live_sign_in());
begin
  update public.devices
  set session_id = sign_in.id, revoked_at = null, is_default = is_default or not exists (
    select from public.devices where user_id = owner and is_default
  )
  where user_id = owner and id = device
    and (revoked_at is null or revoked_at < sign_in.created_at)
    -- A copy of its data folder is at work on another machine. One that was never seen is at work nowhere.
    and (
      session_id not in (sign_in.id, before) and last_seen_at > now() - interval '2 minutes'
      and exists (select from auth.sessions where id = session_id and (not_after is null or not_after > now()))
    ) is not true;
  if not found then
    raise exception 'That computer isn''t signed in to Tavrenly.';
  end if;
end
$$;

-- Dependencies: whether others have the same pair is nobody's business, but it is compared before the references are.
create or replace function private.own_tasks_only() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if (select count(*) from public.tasks where user_id = new.user_id and id in (new.from_task_id, new.to_task_id)) < 2 then
    raise exception 'What this belongs to has just been deleted.' using errcode = 'foreign_key_violation';
  end if;
  return new;
end
$$;
create or replace trigger own_tasks_only before insert on edges
for each row execute function private.own_tasks_only();

-- What a planner may call, and the tables with which members of the account do what they like. A later file that brings
-- more adds it here.
create table if not exists private.open_functions (function text primary key);
insert into private.open_functions values
  ('public.can_control_computers'), ('public.register_device'), ('public.claim_device'), ('public.revoke_device'),
  ('public.connected_agents'), ('public.approve_agent_login'), ('public.revoke_agent_login'),
  ('public.save_account_copy'), ('public.restore_account_copy'), ('public.delete_account'),
  ('private.person'), ('private.member'), ('private.controller'), ('private.confirmed'), ('private.requester'),
  ('private.asked_here')
on conflict do nothing;
create table if not exists private.open_tables (name text primary key);
insert into private.open_tables values
  ('areas'), ('projects'), ('tasks'), ('subtasks'), ('edges'), ('events'), ('settings'), ('preferences'),
  ('sessions'), ('session_events'), ('reports'), ('attachments')
on conflict do nothing;

-- Gives all of it out anew, with what has come since: each later file ends with this.
create or replace procedure private.give_out()
language plpgsql set search_path = public as $$
declare
  name text;
  columns text;
begin
  revoke all on all routines in schema public, private from public, anon, authenticated;
  for name in select function from private.open_functions loop
    execute format('grant execute on function %s to authenticated', name);
  end loop;

  for name in select tablename from pg_tables where schemaname = 'public' loop
    execute format('alter table %I enable row level security', name);
    execute format('revoke all on %I from public, anon', name);
    -- A table that has no rules yet was opened by the project itself.
    if not exists (select from pg_policies where schemaname = 'public' and tablename = name) then
      execute format('revoke all on %I from authenticated', name);
    end if;
    continue when name in ('user_state', 'key_counters', 'arrivals', 'saves');
    execute format('create or replace trigger take_turn before insert or update or delete on %I
      when (pg_trigger_depth() = 0) execute function private.take_turn()', name);
    execute format('create or replace trigger version_after_insert after insert on %I referencing new table as changed
      when (pg_trigger_depth() = 0) execute function private.raise_version()', name);
    execute format('create or replace trigger version_after_delete after delete on %I referencing old table as changed
      when (pg_trigger_depth() = 0) execute function private.raise_version()', name);
    execute format('create or replace trigger version_after_update after update on %I referencing new table as changed old table as previous
      when (pg_trigger_depth() = 0) execute function private.%I()',
      name, case name when 'devices' then 'raise_version_of_devices' else 'raise_version' end);
  end loop;

  for name in select open_tables.name from private.open_tables loop
    select string_agg(quote_ident(attname), ', ') into columns
    from pg_attribute
    where attrelid = name::regclass and attnum > 0 and not attisdropped and attname <> 'user_id'
      and attidentity = '' and not (attname = 'id' and atthasdef);
    execute format('revoke all on %I from authenticated', name);
    execute format('grant select, insert (%2$s), update (%2$s), delete on %1$I to authenticated', name, columns);
    execute format('drop policy if exists members on %I', name);
    execute format('create policy members on %I to authenticated using (user_id = (select private.member()))', name);
  end loop;
  revoke update (key) on tasks from authenticated;
  grant insert (user_id), update (user_id) on settings to authenticated;

  -- A row interface that is running learns of it.
  notify pgrst, 'reload schema';
end
$$;
call private.give_out();
