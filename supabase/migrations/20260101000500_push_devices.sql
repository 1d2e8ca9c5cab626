-- Where to send an account's notices while the app is in the background. One phone stands here once for each of its
-- accounts, with that account's preferences.

create table public.push_devices (
  token text not null,
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  platform text not null check (platform in ('ios', 'android')),
  apns_environment text check (apns_environment in ('development', 'production')),
  sound boolean not null,
  language text not null,
  desktop_notifications boolean not null,
  desktop_chat_notifications boolean not null,
  desktop_codex_notifications boolean not null,
  updated_at timestamptz not null default now(),
  invalidated_at timestamptz,
  primary key (token, user_id)
);

create index push_devices_by_user on public.push_devices (user_id);

alter table public.push_devices enable row level security;
create policy "own rows" on public.push_devices to authenticated using (user_id = (select auth.uid()));

-- That the push service refused a token is for the sender to write; the device only reads it.
grant select, delete on public.push_devices to authenticated;
grant
  insert (token, user_id, platform, apns_environment, sound, language, desktop_notifications,
    desktop_chat_notifications, desktop_codex_notifications, updated_at),
  update (token, user_id, platform, apns_environment, sound, language, desktop_notifications,
    desktop_chat_notifications, desktop_codex_notifications, updated_at)
  on public.push_devices to authenticated;
