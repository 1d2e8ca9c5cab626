-- Devices whose sync keeps failing or stands still, for the operators: the latest report for each device and code.

create table private.sync_incidents (
  user_id uuid not null references auth.users (id) on delete cascade,
  device uuid not null,
  code text not null,
  platform text not null,
  version text not null,
  report jsonb not null,
  at timestamptz not null default now(),
  primary key (user_id, device, code)
);

alter table private.sync_incidents enable row level security;

create function public.report_sync_incident(
  p_owner uuid, p_device uuid, p_platform text, p_version text, p_report jsonb
) returns void
language plpgsql security definer set search_path = '' as $$
begin
  -- A device that has just switched accounts may still send the report of the one before.
  if p_owner is distinct from auth.uid() then
    raise exception 'The incident belongs to another account';
  end if;
  insert into private.sync_incidents (user_id, device, code, platform, version, report)
  values (p_owner, p_device, p_report ->> 'code', p_platform, p_version, p_report)
  on conflict (user_id, device, code) do update
  set platform = excluded.platform, version = excluded.version, report = excluded.report, at = excluded.at;
end
$$;

grant execute on function public.report_sync_incident to authenticated;
