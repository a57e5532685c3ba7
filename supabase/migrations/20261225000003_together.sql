-- Several changes of the plan in one step: all of them, or none. Rights and row rules hold as for each alone.

-- The last ones with their answers, for whoever asks again since an answer got lost: else a task would be there twice.
create table if not exists saves (
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  id uuid not null,
  saved_at timestamptz not null default now(),
  answers jsonb,
  primary key (user_id, id)
);

-- A step names its table, and what to `add`, what to `set` where the columns in `where` have those values, or by which
-- to `remove`. `of` gives columns the id of the row that an earlier step added, by that step's place, and `more` raises
-- numbers. Where a step `must` find its row and doesn't, somebody else was quicker. The answer has each step's rows:
-- whole ones where it says so, else their ids.
create or replace function public.save_together(save uuid, steps jsonb) returns jsonb
language plpgsql set search_path = '' as $$
declare
  step jsonb;
  given jsonb;
  sought jsonb;
  columns text;
  raised text;
  found_by text;
  command text;
  answer jsonb;
  results jsonb := '[]';
begin
  -- While the first is still at it, the second waits here.
  insert into public.saves (id) values (save) on conflict do nothing;
  if not found then
    return (select saves.answers from public.saves where id = save);
  end if;

  for step in select value from jsonb_array_elements(steps) loop
    sought := coalesce(step -> 'where', step -> 'remove');
    given := coalesce(step -> 'add', step -> 'set', '{}') || coalesce(
      (select jsonb_object_agg(key, results #> array[value, '0', 'id']) from jsonb_each_text(step -> 'of')), '{}'
    );
    select string_agg(quote_ident(key), ', ') into columns from jsonb_object_keys(given) key;
    select coalesce(string_agg(format(', %1$I = one.%1$I + %2$L', key, value), ''), '')
    into raised from jsonb_each_text(step -> 'more');
    select string_agg(format(case value when 'null' then 'one.%1$I is null' else 'one.%1$I = sought.%1$I' end, key), ' and ')
    into found_by from jsonb_each(sought);

    command := case
      when step ? 'add' then
        'insert into public.%1$I as one (%2$s) select %2$s from jsonb_populate_record(null::public.%1$I, $1)'
      when step ? 'set' then
        'update public.%1$I one set (%2$s) = (select %2$s from jsonb_populate_record(null::public.%1$I, $1))%4$s
        from jsonb_populate_record(null::public.%1$I, $2) sought where %3$s'
      when step ? 'remove' then
        'delete from public.%1$I one using jsonb_populate_record(null::public.%1$I, $2) sought where %3$s'
    end;
    execute format(
      'with changed as (' || command || ' returning case when $3 then to_jsonb(one) else jsonb_build_object(''id'', one.id) end as record)
      select coalesce(jsonb_agg(record), ''[]'') from changed',
      step ->> 'table', columns, found_by, raised
    ) into answer using given, sought, step ? 'whole';
    if answer = '[]' and step ? 'must' then
      raise exception 'Somebody else has just changed this.' using errcode = 'PT409';
    end if;
    results := results || jsonb_build_array(answer);
  end loop;

  update public.saves set answers = results where id = save;
  delete from public.saves where saved_at < now() - interval '1 hour';
  return results;
end
$$;

insert into private.open_functions values ('public.save_together') on conflict do nothing;
insert into private.open_tables values ('saves') on conflict do nothing;
call private.give_out();
