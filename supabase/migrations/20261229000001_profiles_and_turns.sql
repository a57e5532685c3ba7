-- Whoever saves while another plan is put in the place of the account's finds that one: what a statement sees is settled
-- before it waits.
create or replace trigger take_turn before insert on saves
for each statement execute function private.take_turn();

-- Else a changed dependency, too, tells whether others have the same pair.
create or replace trigger own_tasks_only before insert or update on edges
for each row execute function private.own_tasks_only();

-- The profile as the next sign-in by Google leaves it. What an e-mail account began with stays as it is.
create or replace function private.profile_to_come(person jsonb) returns jsonb
language sql stable security definer set search_path = '' as $$
  select (person -> 'raw_user_meta_data') || coalesce(jsonb_object_agg(key, value), '{}')
  from auth.identities identity, jsonb_each(to_jsonb(identity) -> 'identity_data')
  where user_id = (person ->> 'id')::uuid and to_jsonb(identity) ->> 'provider' not in ('email', 'phone')
$$;

-- Tokens carry the present one, and that may have long texts where Google's would be.
create or replace function private.size_of_profile(person jsonb) returns integer
language sql stable security definer set search_path = '' as $$
  select greatest(
    private.size_in_token(person -> 'raw_user_meta_data'),
    private.size_in_token(private.profile_to_come(person))
  )
$$;

create or replace function private.keep_profile_short() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  -- What Google tells of a new person counts for nothing: a picture's address alone can have 1000 letters, twice.
  if (tg_op = 'UPDATE' or coalesce(to_jsonb(new) #>> '{raw_app_meta_data,provider}', 'email') in ('email', 'phone'))
    and private.size_of_profile(to_jsonb(new)) > greatest(2000, private.size_of_profile(to_jsonb(old)))
  then
    raise exception 'That profile is too long.';
  end if;
  return new;
end
$$;
create or replace trigger keep_profile_short before insert or update on auth.users
for each row execute function private.keep_profile_short();

call private.give_out();
