-- Who may do what: signed-in users work on their own rows, nobody else does anything.

revoke all on all tables in schema public from public, anon, authenticated;

do $$
declare
  name text;
begin
  for name in select tablename from pg_tables where schemaname = 'public' loop
    execute format('alter table %I enable row level security', name);
    execute format('create policy own on %I to authenticated using (user_id = (select auth.uid()))', name);
    execute format('grant select, insert, update, delete on %I to authenticated', name);
  end loop;
end
$$;
