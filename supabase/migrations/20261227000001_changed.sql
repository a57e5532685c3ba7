-- Lists of the plan are read again only once one of their tables has changed.

-- By table the version with which it changed last. "" stands for all of them, "use" for what agents at work have used.
alter table user_state add column if not exists changed jsonb not null default '{}';

create or replace function private.raise_version() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  what text := tg_table_name;
begin
  if tg_op = 'DELETE' and exists (select from pg_catalog.pg_constraint where confrelid = tg_relid) then
    -- What goes with deleted rows, or loses them, counts by itself nowhere.
    what := '';
  elsif tg_op = 'UPDATE' and tg_table_name = 'sessions' then
    if not exists (
      select
      from changed
      left join previous using (user_id, id)
      where changed.status not in ('starting', 'running')
        or to_jsonb(changed) - 'usage' is distinct from to_jsonb(previous) - 'usage'
    ) then
      -- Each agent at work saves this twice a minute.
      what := 'use';
    end if;
  end if;
  insert into public.user_state as state (user_id)
  select distinct user_id from changed
  on conflict (user_id) do update set
    version = state.version + 1,
    changed = state.changed || jsonb_build_object(what, state.version + 1);
  return null;
end
$$;

call private.give_out();
