-- What the second version names of the sign-in service besides. It can be run twice.

-- The ways in which a person signs in.
create table if not exists auth.identities (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade,
  provider text not null,
  identity_data jsonb not null
);
grant select, references, trigger, delete on auth.identities to developer;
grant all on auth.identities to supabase_auth_admin;
