-- The relay between a phone and the agents on its owner's computers. The phone puts a command into the queue, the
-- computer takes it and writes the result into the same row. Both sides read the tables; only the functions below
-- write them. Both may lose an answer on the way and ask again, so each function can be repeated.

create table public.remote_agent_devices (
  user_id uuid not null references auth.users (id) on delete cascade,
  id uuid not null,
  name text not null,
  -- A computer's app takes a new epoch at each start.
  epoch uuid not null,
  enabled boolean not null,
  last_seen timestamptz not null,
  snapshot jsonb not null,
  primary key (user_id, id)
);

create table public.remote_agent_commands (
  user_id uuid not null references auth.users (id) on delete cascade,
  id uuid not null,
  device_id uuid not null,
  epoch uuid not null,
  canvas_id uuid not null,
  payload jsonb not null,
  state text not null check (state in ('queued', 'running', 'succeeded', 'failed', 'expired', 'cancelled')),
  created_at timestamptz not null default now(),
  expires_at timestamptz not null default now() + interval '180 seconds',
  error text,
  result jsonb,
  -- The order of arrival; two commands may come within one tick of the clock.
  position bigint not null generated always as identity,
  primary key (user_id, id)
);

create index remote_agent_commands_by_device on public.remote_agent_commands (user_id, device_id, created_at);
-- Computers ask for their open commands several times a second, among a month of finished ones.
create index remote_agent_commands_open on public.remote_agent_commands (user_id, device_id, position)
  where state in ('queued', 'running');
create index remote_agent_commands_by_age on public.remote_agent_commands (created_at);

-- Commands taken back before they arrived: a phone may give up on one that is still on its way.
create table private.withdrawn_commands (
  user_id uuid not null references auth.users (id) on delete cascade,
  id uuid not null,
  at timestamptz not null default now(),
  primary key (user_id, id)
);

alter table public.remote_agent_devices enable row level security;
alter table public.remote_agent_commands enable row level security;
alter table private.withdrawn_commands enable row level security;

create policy "own rows" on public.remote_agent_devices to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.remote_agent_commands to authenticated using (user_id = (select auth.uid()));

grant select on public.remote_agent_devices, public.remote_agent_commands to authenticated;


-- The phone's half.

create function private.is_remote_command(command jsonb) returns boolean
language sql immutable set search_path = '' as $$
  select coalesce(
    (
      select bool_and(command ->> field ~* '^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$')
      from unnest(array['id', 'deviceId', 'epoch', 'canvasId']) as field
    )
    and command ->> 'action' in (
      'start', 'send', 'steer', 'queue', 'cancel', 'answer', 'side-chat', 'transfer', 'append-input', 'remove-input',
      'resume-queue', 'browse', 'command', 'prepare', 'settings'
    )
    and case coalesce(command ->> 'engine', 'codex')
      when 'codex' then command ->> 'action' <> 'resume-queue'
      when 'claude-code' then command ->> 'action' not in ('command', 'settings')
    end,
    false
  )
$$;

-- The computer finds the bytes by kind and digest.
create function private.are_remote_attachments(attachments jsonb) returns boolean
language sql immutable set search_path = '' as $$
  select case when jsonb_typeof(attachments) = 'array' then
    jsonb_array_length(attachments) <= 10 and not exists (
      select from jsonb_array_elements(attachments) as attachment
      where not coalesce(
        attachment ->> 'sha256' ~ '^[0-9a-f]{64}$'
        and case attachment ->> 'kind'
          when 'image' then attachment ->> 'mediaType' in ('image/png', 'image/jpeg', 'image/webp', 'image/gif')
          when 'file' then attachment ->> 'mediaType' = 'application/octet-stream'
        end,
        false
      )
    )
  else false end
$$;

-- Enqueueing and withdrawing one command must not overlap, or it runs although the phone was told that it does not.
create function private.hold_command(command_id uuid) returns void
language sql set search_path = '' as $$
  select pg_advisory_xact_lock(hashtextextended(command_id::text, 0))
$$;

create function public.remote_agent_enqueue(command jsonb) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  caller constant uuid := auth.uid();
  command_id uuid;
  withdrawn boolean;
  answer public.remote_agent_commands;
begin
  if not private.is_remote_command(command) then
    raise exception 'Invalid command';
  end if;
  if command ? 'attachments' and not private.are_remote_attachments(command -> 'attachments') then
    raise exception 'Invalid image';
  end if;

  command_id := command ->> 'id';
  perform private.hold_command(command_id);
  select * into answer from public.remote_agent_commands where user_id = caller and id = command_id;
  if found then
    return to_jsonb(answer);
  end if;
  withdrawn := exists (select from private.withdrawn_commands where user_id = caller and id = command_id);

  -- The lock keeps the computer from restarting between this look and the new row.
  perform from public.remote_agent_devices
  where user_id = caller and id = (command ->> 'deviceId')::uuid and epoch = (command ->> 'epoch')::uuid
  for share;

  insert into public.remote_agent_commands (user_id, id, device_id, epoch, canvas_id, payload, state, result)
  values (
    caller, command_id, (command ->> 'deviceId')::uuid, (command ->> 'epoch')::uuid, (command ->> 'canvasId')::uuid,
    command,
    case when withdrawn then 'cancelled' when found then 'queued' else 'expired' end,
    case when withdrawn then '{"deliveryCancelled": true}'::jsonb end
  )
  returning * into answer;
  return to_jsonb(answer);
end
$$;

create function public.remote_agent_withdraw(command_id uuid, session_epoch uuid) returns jsonb
language plpgsql security definer set search_path = '' as $$
declare
  caller constant uuid := auth.uid();
  answer public.remote_agent_commands;
begin
  perform private.hold_command(command_id);
  update public.remote_agent_commands set state = 'cancelled', result = '{"deliveryCancelled": true}'
  where user_id = caller and id = command_id and epoch = session_epoch and state = 'queued';

  select * into answer from public.remote_agent_commands where user_id = caller and id = command_id;
  if not found then
    insert into private.withdrawn_commands (user_id, id) values (caller, command_id) on conflict do nothing;
    answer.user_id := caller;
    answer.id := command_id;
    answer.epoch := session_epoch;
    answer.state := 'cancelled';
    answer.result := '{"deliveryCancelled": true}';
  end if;
  return to_jsonb(answer);
end
$$;


-- The computer's half.

create function public.remote_agent_heartbeat(
  device uuid, device_name text, session_epoch uuid, accepting boolean, view jsonb
) returns void
language plpgsql security definer set search_path = '' as $$
declare
  caller constant uuid := auth.uid();
begin
  insert into public.remote_agent_devices (user_id, id, name, epoch, enabled, last_seen, snapshot)
  values (caller, device, device_name, session_epoch, accepting, now(), view)
  on conflict (user_id, id) do update
  set name = excluded.name, epoch = excluded.epoch, enabled = excluded.enabled, last_seen = excluded.last_seen,
      snapshot = excluded.snapshot;

  -- What an earlier start of the app had taken or was to take will not be done any more.
  update public.remote_agent_commands set state = 'expired'
  where user_id = caller and device_id = device and epoch <> session_epoch and state in ('queued', 'running');
end
$$;

create function private.claim_command(device uuid, session_epoch uuid, cancels boolean) returns jsonb
language sql set search_path = '' as $$
  update public.remote_agent_commands as claimed set state = 'running'
  where user_id = auth.uid() and id = (
    select id from public.remote_agent_commands
    where user_id = auth.uid() and device_id = device and epoch = session_epoch
      and state = 'queued' and expires_at > now() and (payload ->> 'action' = 'cancel') = cancels
    order by position limit 1
    for update skip locked
  )
  returning to_jsonb(claimed)
$$;

create function public.remote_agent_claim(device uuid, session_epoch uuid) returns jsonb
language sql security definer set search_path = '' as $$
  select private.claim_command(device, session_epoch, false)
$$;

-- Apart from the rest, so that a stop does not wait behind other work.
create function public.remote_agent_claim_cancel(device uuid, session_epoch uuid) returns jsonb
language sql security definer set search_path = '' as $$
  select private.claim_command(device, session_epoch, true)
$$;

create function public.remote_agent_finish(command_id uuid, session_epoch uuid, outcome jsonb, failure text)
returns void
language sql security definer set search_path = '' as $$
  update public.remote_agent_commands
  set state = case when failure is null then 'succeeded' else 'failed' end, result = outcome, error = failure
  where user_id = auth.uid() and id = command_id and epoch = session_epoch and state = 'running'
$$;

grant execute on function
  public.remote_agent_enqueue, public.remote_agent_withdraw, public.remote_agent_heartbeat,
  public.remote_agent_claim, public.remote_agent_claim_cancel, public.remote_agent_finish
  to authenticated;


-- Phones read the rows themselves, so an end by time has to be written. Runs every few seconds.
create function private.expire_remote_agent_commands() returns void
language sql set search_path = '' as $$
  update public.remote_agent_commands set state = 'expired' where state = 'queued' and expires_at <= now();
  delete from public.remote_agent_commands where created_at < now() - interval '30 days';
  delete from private.withdrawn_commands where at < now() - interval '30 days';
$$;

do $$
begin
  if exists (select from pg_available_extensions where name = 'pg_cron') then
    create extension if not exists pg_cron;
    perform cron.schedule(
      'expire remote agent commands', '10 seconds', 'select private.expire_remote_agent_commands()'
    );
  end if;
end
$$;
