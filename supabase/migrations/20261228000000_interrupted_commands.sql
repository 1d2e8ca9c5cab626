-- A restart of the computer's app ends the commands of its earlier run. A message that it had begun with may have been
-- carried out, and its sender must be able to tell it from those that were never taken.
create or replace function public.remote_agent_heartbeat(
  device uuid, device_name text, session_epoch uuid, accepting boolean, view jsonb
) returns void
language plpgsql security definer set search_path = '' as $$
declare
  caller constant uuid := auth.uid();
begin
  insert into public.remote_agent_devices as known (user_id, id, name, epoch, enabled, last_seen, snapshot)
  values (caller, device, device_name, session_epoch, accepting, now(), view)
  on conflict (user_id, id) do update
  set name = excluded.name, epoch = excluded.epoch, enabled = excluded.enabled, last_seen = excluded.last_seen,
      snapshot = case when known.snapshot = excluded.snapshot then known.snapshot else excluded.snapshot end;

  update public.remote_agent_commands
  set state = 'expired',
      error = case when state = 'running' and payload ->> 'action' in ('start', 'send', 'steer', 'queue') then
        '电脑上的 App 已重启，可能已执行但没有回报结果。请到电脑上查看'
        ' / The app on the computer was restarted and may have carried this out before. Look on the computer.'
      end
  where user_id = caller and device_id = device and epoch <> session_epoch and state in ('queued', 'running');
end
$$;
