-- A plan that moves: its copies, and how one from elsewhere arrives.

create or replace function public.save_account_copy(reason text) returns void
language plpgsql security definer set search_path = '' set statement_timeout = '60s' as $$
declare
  owner uuid := private.required(private.person());
  plan jsonb;
begin
  -- Whoever is changing something comes first, and nobody else until the copy stands.
  perform from public.user_state where user_id = owner for no key update;
  -- One statement sees the plan as it is at one moment.
  execute (
    select format('select jsonb_build_object(%s)', string_agg(format(
      '%1$L, (select coalesce(jsonb_agg(record), ''[]'') from public.%1$I record where user_id = $1)', name), ', '))
    from unnest(private.plan_tables()) name
  ) into plan using owner;
  insert into public.account_copies (user_id, created_at, reason, areas, projects, tasks, events, data)
  values (
    owner,
    clock_timestamp(),
    reason,
    jsonb_array_length(plan -> 'areas'),
    jsonb_array_length(plan -> 'projects'),
    jsonb_array_length(plan -> 'tasks'),
    jsonb_array_length(plan -> 'events'),
    plan
  );
  delete from public.account_copies
  where user_id = owner and id in (
    select id from public.account_copies where user_id = owner order by created_at desc offset 10
  );
end
$$;

create or replace function private.clear_plan(owner uuid) returns void
language sql set search_path = '' as $$
  delete from public.tasks where user_id = owner;
  delete from public.events where user_id = owner;
  delete from public.areas where user_id = owner;
$$;

create or replace function private.add_rows(plan_table text, records jsonb) returns void
language plpgsql set search_path = '' as $$
declare
  columns text;
begin
  -- A column that is younger than the rows takes its default.
  select string_agg(quote_ident(attname), ', ') into columns
  from pg_catalog.pg_attribute, (select records -> 0 as record offset 0) as one
  where attrelid = format('public.%I', plan_table)::regclass
    and attnum > 0 and not attisdropped and record ? attname;
  if columns is not null then
    execute format(
      'insert into public.%1$I (%2$s) select %2$s from jsonb_populate_recordset(null::public.%1$I, $1)',
      plan_table, columns
    ) using records;
    -- What comes next refers to these: the database would still plan for the few rows from before. Other accounts that
    -- do so have to wait until this plan is there, which small ones are spared.
    if jsonb_array_length(records) > 500 then
      execute format('analyze public.%I', plan_table);
    end if;
  end if;
end
$$;

create or replace function public.restore_account_copy(copy_id uuid) returns void
language plpgsql security definer set search_path = '' set statement_timeout = '60s' as $$
declare
  owner uuid := private.required(private.person());
  -- Read before the present plan is saved, since the oldest copy then goes.
  plan jsonb := (select data from public.account_copies where user_id = owner and id = copy_id);
  plan_table text;
begin
  if plan is null then
    raise exception 'That copy isn''t there any more.';
  end if;
  perform public.save_account_copy('restore');
  perform private.clear_plan(owner);
  foreach plan_table in array private.plan_tables() loop
    perform private.add_rows(plan_table, plan -> plan_table);
  end loop;
end
$$;

-- A plan that comes from elsewhere: nothing of the account's own changes before all of it is there.

create table if not exists arrivals (
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  id uuid not null,
  place bigint generated always as identity,
  plan_table text not null,
  records jsonb not null,
  primary key (user_id, id, place)
);

create or replace function private.numbered_tables() returns text[]
language sql immutable set search_path = '' as $$
  select '{events,tasks,subtasks,edges,session_events,reports}'::text[]
$$;

-- Begins an arrival, and answers numbers for its rows that nobody else gets. What a broken one left goes.
create or replace function public.begin_arrival(arrival uuid, amounts jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  numbers jsonb;
begin
  -- The account's lock, for whoever changes it until the plan is taken in.
  insert into public.user_state (user_id) values (owner) on conflict do nothing;
  delete from public.arrivals where user_id = owner;
  select coalesce(jsonb_object_agg(name, (
    select coalesce(jsonb_agg(number), '[]')
    from (select nextval(pg_get_serial_sequence('public.' || name, 'id')) number from generate_series(1, amount::int)) taken
  )), '{}') into numbers
  from jsonb_each_text(amounts) one (name, amount)
  where name = any (private.numbered_tables());
  insert into public.arrivals (user_id, id, plan_table, records) values (owner, arrival, 'numbers', numbers);
  return numbers;
end
$$;

create or replace function public.take_in(arrival uuid, reason text, only_if_empty boolean) returns void
language plpgsql security definer set search_path = '' set statement_timeout = '60s' as $$
declare
  owner uuid := private.required(private.person());
  numbers jsonb;
  -- What people may write themselves: a question's row can be a permission.
  tables text[] := array_remove(private.plan_tables(), 'session_asks') || '{settings,preferences}';
  name text;
  arrived jsonb;
begin
  perform from public.user_state where user_id = owner for no key update;
  -- Only now: asked for twice, the second time would find nothing and leave an empty plan.
  numbers := (select records from public.arrivals where user_id = owner and id = arrival and plan_table = 'numbers');
  if numbers is null then
    raise exception 'Another plan was on its way into your account at the same time. Try again.';
  end if;
  if only_if_empty and (
    exists (select from public.tasks where user_id = owner) or exists (select from public.projects where user_id = owner)
  ) then
    raise exception 'Your account already has projects or tasks. Importing works on an empty account.';
  end if;
  perform public.save_account_copy(reason);
  perform private.clear_plan(owner);
  delete from public.key_counters where user_id = owner;

  foreach name in array tables loop
    -- Tasks without a key come last: only then is it known which are free.
    select jsonb_agg(record || jsonb_build_object('user_id', owner) order by (record ->> 'key' = '') is true, place, n)
    into arrived
    from (
      -- What got no answer was sent again.
      select records, min(place) place
      from public.arrivals
      where user_id = owner and id = arrival and plan_table = name
      group by records
    ) sent, jsonb_array_elements(records) with ordinality as one (record, n);
    continue when arrived is null;
    if name = any (private.numbered_tables()) and exists (
      select one ->> 'id' from jsonb_array_elements(arrived) one
      except select jsonb_array_elements_text(numbers -> name)
    ) then
      raise exception 'These numbers belong to others.';
    end if;
    if name = 'settings' then
      delete from public.settings where user_id = owner and key in (select one ->> 'key' from jsonb_array_elements(arrived) one);
    end if;
    perform private.add_rows(name, arrived);
  end loop;
  delete from public.arrivals where user_id = owner;
end
$$;

-- Rights

revoke all on arrivals from public, anon, authenticated;
alter table arrivals enable row level security;
grant insert (id, plan_table, records) on arrivals to authenticated;
drop policy if exists persons on arrivals;
create policy persons on arrivals to authenticated using (user_id = (select private.person()))
with check (user_id = (select private.person()) and plan_table <> 'numbers');

insert into private.open_functions values ('public.begin_arrival'), ('public.take_in') on conflict do nothing;
call private.give_out();
