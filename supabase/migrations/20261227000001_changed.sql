-- Lists of the plan are read again only once one of their tables has changed.

-- By table the version with which it changed last; "" stands for all of them.
alter table user_state add column if not exists changed jsonb not null default '{}';

create or replace function private.raise_version() returns trigger
language plpgsql security definer set search_path = '' as $$
declare
  -- What goes with deleted rows, or loses them, counts by itself nowhere.
  others_may_follow boolean := tg_op = 'DELETE' and exists (
    select from pg_catalog.pg_constraint where confrelid = tg_relid
  );
begin
  insert into public.user_state as state (user_id)
  select distinct user_id from changed
  on conflict (user_id) do update set
    version = state.version + 1,
    changed = state.changed || jsonb_build_object(
      case when others_may_follow then '' else tg_table_name end, state.version + 1
    );
  return null;
end
$$;

call private.give_out();
