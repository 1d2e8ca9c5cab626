-- What a project needs that runs for years: room, and a sender of notices that may read.

-- The sender of notices is the project's own code and asks with its secret key. New projects open nothing to that by
-- themselves.
grant select on public.nodes, public.remote_agent_devices, public.push_devices to service_role;
grant update (invalidated_at) on public.push_devices to service_role;

-- A computer at rest sends the same long report every few seconds. The stored one stays where it is then, instead of being
-- written anew.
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

  -- What an earlier start of the app had taken or was to take will not be done any more.
  update public.remote_agent_commands set state = 'expired'
  where user_id = caller and device_id = device and epoch <> session_epoch and state in ('queued', 'running');
end
$$;

-- The scheduler notes every run of a job and forgets none: at one in ten seconds, half a gigabyte a year.
do $$
begin
  if exists (select from pg_extension where extname = 'pg_cron') then
    perform cron.schedule(
      'forget finished jobs', '0 3 * * *',
      $job$delete from cron.job_run_details where end_time < now() - interval '1 day'$job$
    );
  end if;
end
$$;
