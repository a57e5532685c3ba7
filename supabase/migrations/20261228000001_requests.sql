-- Whoever asked a computer for a session reads that it was signed out, not that it didn't answer.

create or replace function public.revoke_device(device uuid) returns void
language plpgsql security definer set search_path = '' as $$
declare
  owner uuid := private.required(private.person());
  sign_in uuid;
begin
  update public.devices
  set revoked_at = now(), is_default = false
  where user_id = owner and id = device and revoked_at is null
  returning session_id into sign_in;
  if not found then
    raise exception 'That computer isn''t signed in to Tavrenly.';
  end if;

  -- Nobody is left to take these up.
  update public.launch_requests set status = 'canceled'
  where user_id = owner and device_id = device and status = 'pending';
  update public.folder_requests set status = 'expired'
  where user_id = owner and device_id = device and status = 'pending';
  update public.task_note_requests set status = 'expired'
  where user_id = owner and device_id = device and status in ('pending', 'dispatched');
  update public.session_asks set status = 'expired'
  where user_id = owner and device_id = device and status = 'pending';

  delete from auth.sessions where id = sign_in and user_id = owner;
end
$$;

-- Which work the request was about. A session's stamps have the time zone of its computer, so that nobody could compare
-- them with a request's times.
alter table launch_requests add column if not exists target_finished_at text;

create or replace function private.note_target() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  new.target_finished_at := (
    select finished_at from public.sessions where user_id = new.user_id and id = new.target_session_id
  );
  return new;
end
$$;
create or replace trigger note_target before insert on launch_requests
for each row execute function private.note_target();

call private.give_out();
