-- What the database does by itself.

-- A new account starts with these areas. If this fails, nobody can sign up.
create function private.welcome() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.areas (user_id, name, key, color, sort)
  values
    (new.id, 'Work', 'WRK', '#6A8DC3', 0),
    (new.id, 'Personal', 'PER', '#70B192', 1),
    (new.id, 'Health', 'HLT', '#B97C97', 2),
    (new.id, 'Learning', 'LRN', '#9485C0', 3),
    (new.id, 'Dev', 'DEV', '#68AAB9', 4);
  return null;
end
$$;
create trigger welcome after insert on auth.users for each row execute function private.welcome();

-- The version

-- Whoever changes an account's rows waits here for whoever is at it, before holding any of them: else two could wait for
-- each other, such as an agent that reports while a copy is put back.
create function private.take_turn() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform from public.user_state where user_id = auth.uid() for no key update;
  return null;
end
$$;

create function private.raise_version() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.user_state as state (user_id)
  select distinct user_id from changed
  on conflict (user_id) do update set version = state.version + 1;
  return null;
end
$$;

-- What a computer tells every minute is no change that others need to see.
create function private.raise_version_of_devices() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  signs_of_life text[] := '{last_seen_at,note_displays}';
begin
  insert into public.user_state as state (user_id)
  select distinct user_id
  from changed
  join previous using (user_id, id)
  where to_jsonb(changed) - signs_of_life <> to_jsonb(previous) - signs_of_life
  on conflict (user_id) do update set version = state.version + 1;
  return null;
end
$$;

-- Only what was asked for counts, not what goes with it: then there would be a statement for each row that goes, and an
-- account that is being deleted would get a version anew.
do $$
declare
  name text;
begin
  for name in
    select tablename from pg_tables
    where schemaname = 'public' and tablename not in ('user_state', 'key_counters')
  loop
    execute format(
      'create trigger take_turn before insert or update or delete on %I
      when (pg_trigger_depth() = 0) execute function private.take_turn()', name);
    execute format(
      'create trigger version_after_insert after insert on %I referencing new table as changed
      when (pg_trigger_depth() = 0) execute function private.raise_version()', name);
    execute format(
      'create trigger version_after_delete after delete on %I referencing old table as changed
      when (pg_trigger_depth() = 0) execute function private.raise_version()', name);
    execute format(
      'create trigger version_after_update after update on %I referencing new table as changed old table as previous
      when (pg_trigger_depth() = 0) execute function private.%I()',
      name, case name when 'devices' then 'raise_version_of_devices' else 'raise_version' end);
  end loop;
end
$$;

-- Keys of tasks

create function private.assign_task_key() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  key_prefix text := coalesce((select key from public.areas where user_id = new.user_id and id = new.area_id), 'INB');
  number bigint;
begin
  update public.key_counters set last = last + 1
  where user_id = new.user_id and prefix = key_prefix
  returning last into number;
  if not found then
    -- The counters go when an account starts over, but a task may have been added meanwhile.
    insert into public.key_counters as counter (user_id, prefix, last)
    select new.user_id, key_prefix, 1 + coalesce(max(split_part(key, '-', 2)::bigint), 0)
    from public.tasks
    where user_id = new.user_id and key ~ format('^%s-\d{1,9}$', key_prefix)
    on conflict (user_id, prefix) do update set last = counter.last + 1
    returning last into number;
  end if;
  new.key := key_prefix || '-' || number;
  return new;
end
$$;
create trigger assign_key before insert on tasks
for each row when (new.key = '') execute function private.assign_task_key();

-- Keys that tasks brought along aren't given again, whatever becomes of the tasks.
create function private.count_task_keys() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  insert into public.key_counters as counter (user_id, prefix, last)
  select user_id, split_part(key, '-', 1), max(split_part(key, '-', 2)::bigint)
  from added
  where key ~ '^[A-Z][A-Z0-9]*-\d{1,9}$'
  group by 1, 2
  order by 2
  on conflict (user_id, prefix) do update set last = excluded.last where counter.last < excluded.last;
  return null;
end
$$;
create trigger count_keys after insert on tasks
referencing new table as added execute function private.count_task_keys();

-- Computers

create function private.keep_one_default() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  update public.devices set is_default = false
  where user_id = new.user_id and id <> new.id and is_default;
  return null;
end
$$;
create trigger keep_one_default after update on devices
for each row when (new.is_default and not old.is_default) execute function private.keep_one_default();

create function private.note_decision() returns trigger
language plpgsql set search_path = '' as $$
begin
  new.decided_at := now();
  return new;
end
$$;
create trigger note_decision before update on launch_requests
for each row execute function private.note_decision();
create trigger note_decision before update on folder_requests
for each row execute function private.note_decision();

create function private.limit_waiting_notes() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from public.task_note_requests
  where user_id = new.user_id and expires_at < now() - interval '1 day';
  if (
    select count(*) >= 24 from public.task_note_requests
    where user_id = new.user_id and device_id = new.device_id
      and status in ('pending', 'dispatched') and expires_at > now()
  ) then
    raise exception 'Too many notes are waiting to be opened. Wait for the desktop app.';
  end if;
  return new;
end
$$;
create trigger limit_waiting before insert on task_note_requests
for each row execute function private.limit_waiting_notes();

-- A browser has one address for notifications, whoever is signed in.
create function private.take_over_subscription() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from public.push_subscriptions where endpoint = new.endpoint and user_id <> new.user_id;
  return new;
end
$$;
create trigger take_over before insert on push_subscriptions
for each row execute function private.take_over_subscription();

-- Questions and permissions

-- Who may answer is for the row rules to say: they come after this, and only their refusal asks for a code.
create function private.settle_ask() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if old.status <> 'pending' or (new.status = 'answered' and old.expires_at <= now()) then
    raise exception 'This was answered already, or the agent stopped waiting for it.';
  end if;
  if new.status = 'answered' then
    new.answered_at := now();
    new.answered_via := case when private.asked_here(new) then 'computer' else 'elsewhere' end;
  end if;
  return new;
end
$$;
create trigger settle before update on session_asks
for each row execute function private.settle_ask();

-- Agents' sign-ins

-- An agent takes up the login that a person approved for it.
create function private.claim_agent_login() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  -- Not `new.oauth_client_id`: a service without that column would refuse every sign-in.
  client uuid := to_jsonb(new) ->> 'oauth_client_id';
begin
  if client is null then
    return null;
  end if;
  -- Open pages show it, and no rows that a trigger changes count by themselves.
  update public.user_state set version = version + 1 where user_id = new.user_id;
  update public.agent_logins
  set session_id = new.id, claimed_at = now()
  where (user_id, id) = (
    select user_id, id
    from public.agent_logins login
    where user_id = new.user_id and client_id = client and session_id is null and private.stands(login)
    order by approved_at desc
    limit 1
  );
  return null;
end
$$;
create trigger claim_agent_login after insert on auth.sessions
for each row execute function private.claim_agent_login();

-- When a person enters a code, the service ends every sign-in without one. Agents have none, and would all have to
-- connect again each time.
create function private.keep_agent_sign_in() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if to_jsonb(old) ->> 'oauth_client_id' is not null and exists (
    select from auth.sessions
    where user_id = old.user_id and aal = 'aal2' and xmin = pg_current_xact_id()::xid
  ) then
    return null;
  end if;
  return old;
end
$$;
create trigger keep_agent_sign_in before delete on auth.sessions
for each row execute function private.keep_agent_sign_in();
