-- The plan as a whole: copies of it, and its end.

-- What a copy holds. Each table stands after those that it refers to.
create function private.plan_tables() returns text[]
language sql immutable set search_path = '' as $$
  select array[
    'areas', 'projects', 'events', 'tasks', 'subtasks', 'edges',
    'sessions', 'session_events', 'session_asks', 'reports', 'attachments'
  ]
$$;

create function public.save_account_copy(reason text) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  plan jsonb := '{}';
  plan_table text;
  records jsonb;
begin
  foreach plan_table in array private.plan_tables() loop
    execute format('select coalesce(jsonb_agg(record), ''[]'') from public.%I record where user_id = $1', plan_table)
    into records using owner;
    plan := plan || jsonb_build_object(plan_table, records);
  end loop;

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

create function public.restore_account_copy(copy_id uuid) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  -- Read before the present plan is saved, since the oldest copy then goes.
  plan jsonb := (select data from public.account_copies where user_id = owner and id = copy_id);
  plan_table text;
  columns text;
begin
  if plan is null then
    raise exception 'That copy isn''t there any more.';
  end if;
  perform public.save_account_copy('restore');
  delete from public.tasks where user_id = owner;
  delete from public.events where user_id = owner;
  delete from public.areas where user_id = owner;

  foreach plan_table in array private.plan_tables() loop
    -- A column that is younger than the copy takes its default.
    select string_agg(quote_ident(attname), ', ') into columns
    from pg_catalog.pg_attribute
    where attrelid = format('public.%I', plan_table)::regclass
      and attnum > 0 and not attisdropped and plan -> plan_table -> 0 ? attname;
    continue when columns is null;
    execute format(
      'insert into public.%1$I (%2$s) select %2$s from jsonb_populate_recordset(null::public.%1$I, $1)',
      plan_table, columns
    ) using plan -> plan_table;
  end loop;
end
$$;

create function public.delete_account() returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
begin
  if not private.confirmed_by() then
    raise exception 'Deleting an account needs a recent sign-in or code.' using errcode = 'insufficient_privilege';
  end if;
  -- Whoever is changing something comes first.
  perform from public.user_state where user_id = owner for update;
  delete from auth.users where id = owner;
end
$$;
