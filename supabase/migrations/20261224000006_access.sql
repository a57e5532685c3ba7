-- Who may do what. Some projects open whatever is new to everybody, so all of it is closed first.

revoke all on all tables in schema public from public, anon, authenticated;
revoke all on all functions in schema public, private from public, anon, authenticated;

grant execute on function
  can_control_computers, register_device, claim_device, revoke_device,
  connected_agents, approve_agent_login, revoke_agent_login,
  save_account_copy, restore_account_copy, delete_account
to authenticated;
-- What rules and defaults call. Nobody can call it otherwise, as the schema stays closed.
grant execute on function
  private.person, private.member, private.controller, private.confirmed, private.requester, private.asked_here
to authenticated;

do $$
declare
  name text;
begin
  for name in select tablename from pg_tables where schemaname = 'public' loop
    execute format('alter table %I enable row level security', name);
  end loop;
end
$$;

-- The plan: members do with it what they like, but owners and numbers come from the database.
do $$
declare
  name text;
  columns text;
begin
  foreach name in array array[
    'areas', 'projects', 'tasks', 'subtasks', 'edges', 'events', 'settings', 'preferences',
    'sessions', 'session_events', 'reports', 'attachments'
  ] loop
    select string_agg(quote_ident(attname), ', ') into columns
    from pg_attribute
    where attrelid = name::regclass and attnum > 0 and attname <> 'user_id'
      and attidentity = '' and not (attname = 'id' and atthasdef);
    execute format('grant select, insert (%2$s), update (%2$s), delete on %1$I to authenticated', name, columns);
    execute format('create policy members on %I to authenticated using (user_id = (select private.member()))', name);
  end loop;
end
$$;
-- Its number is counted once, when the task comes.
revoke update (key) on tasks from authenticated;
-- The key with which a setting replaces the one before.
grant insert (user_id), update (user_id) on settings to authenticated;

-- Questions and permissions: answered on the computer whose agent asks, or elsewhere with a code. Agents never answer.
grant
  select,
  insert (session_id, device_id, kind, tool, text, remote_ok, expires_at),
  update (status, answer)
on session_asks to authenticated;
create policy read on session_asks for select to authenticated using (user_id = (select private.member()));
create policy ask on session_asks for insert to authenticated with check (user_id = (select private.member()));
create policy settle on session_asks for update to authenticated
using (user_id = (select private.member()))
with check (
  case status
    when 'answered' then private.asked_here(session_asks) or (remote_ok and user_id = private.confirmed())
    else answer is null
  end
);

-- Computers
grant
  select,
  update (
    name, remote_start, remote_code, agents, last_seen_at, checked_at, is_default, app_version, other_sessions,
    note_displays
  )
on devices to authenticated;
create policy read on devices for select to authenticated using (user_id = (select private.member()));
create policy change on devices for update to authenticated
using (user_id = (select private.controller()) and revoked_at is null);

-- Requests to computers: settled once. What an agent sends says so.
grant
  select,
  insert (device_id, task_id, agent, requested_via, kind, surface, target_session_id, changes),
  update (status, decided_at, session_id, note)
on launch_requests to authenticated;
create policy read on launch_requests for select to authenticated using (user_id = (select private.member()));
create policy send on launch_requests for insert to authenticated with check (
  user_id = (select private.requester())
  and exists (
    select
    from devices
    where devices.id = device_id and revoked_at is null
      and (not remote_code or devices.user_id = (select private.confirmed()))
  )
  and ((select private.person()) is not null or (requested_via = 'agent' and kind = 'start'))
);
create policy settle on launch_requests for update to authenticated
using (user_id = (select private.person()) and status = 'pending')
with check (status <> 'pending');

grant
  select,
  insert (device_id, project_id, area_id, task_id, folder, requested_via),
  update (status, note)
on folder_requests to authenticated;
create policy read on folder_requests for select to authenticated using (user_id = (select private.member()));
create policy send on folder_requests for insert to authenticated with check (
  user_id = (select private.requester())
  and exists (select from devices where devices.id = device_id and revoked_at is null)
  and ((select private.person()) is not null or requested_via = 'agent')
);
create policy settle on folder_requests for update to authenticated
using (user_id = (select private.person()) and status = 'pending')
with check (status <> 'pending');

grant
  select,
  insert (device_id, task_id, task_created_at, display_id, remember),
  update (status, note)
on task_note_requests to authenticated;
create policy members on task_note_requests to authenticated using (user_id = (select private.member()));

-- The account: for persons alone, but for its version.
grant select on user_state to authenticated;
create policy read on user_state for select to authenticated using (user_id = (select private.member()));

grant select, delete on key_counters to authenticated;
create policy persons on key_counters to authenticated using (user_id = (select private.person()));

grant select (id, created_at, reason, areas, projects, tasks, events), delete on account_copies to authenticated;
create policy persons on account_copies to authenticated using (user_id = (select private.person()));

grant select, insert (public_key, private_key) on push_keys to authenticated;
create policy persons on push_keys to authenticated using (user_id = (select private.person()));

grant select, insert (endpoint, p256dh, auth, label), delete on push_subscriptions to authenticated;
create policy persons on push_subscriptions to authenticated using (user_id = (select private.person()));
