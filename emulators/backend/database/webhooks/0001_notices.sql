-- The project's database webhooks: what its tables tell the sender of notices.

create function private.tell_notice_sender() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  perform pg_notify('notices', json_build_object('table', tg_table_name, 'userId', new.user_id, 'id', new.id)::text);
  return null;
end
$$;

create trigger turn_ended after update of status on public.nodes
  for each row when (old.status = 'streaming' and new.status in ('done', 'error'))
  execute function private.tell_notice_sender();

-- A short turn is over before its card is first seen here. Old cards come when a phone signs in.
create trigger short_turn_ended after insert on public.nodes
  for each row when (
    new.status in ('done', 'error') and new.updated_at > extract(epoch from now()) * 1000 - 60000
  )
  execute function private.tell_notice_sender();

create trigger questions_changed after update on public.remote_agent_devices
  for each row when (new.snapshot -> 'questions' is distinct from old.snapshot -> 'questions')
  execute function private.tell_notice_sender();
