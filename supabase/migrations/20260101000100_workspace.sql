-- One account's workspace as its devices share it. Devices decide what is newer, by the times in the rows, so the
-- database sets no time itself. Rows arrive in any order, children before parents: no table here refers to another.
-- Ids compare byte by byte, because devices page through a table by (time, id).

create table public.canvases (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  id text not null collate "C",
  title text not null,
  web_search boolean not null default false,
  response_media_enabled boolean not null default false,
  thinking_enabled boolean not null default false,
  created_at bigint not null,
  updated_at bigint not null,
  primary key (user_id, id)
);

-- Columns named "…_json" are text on purpose: devices expect the text they sent, not an object.
create table public.nodes (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  id text not null collate "C",
  canvas_id text not null,
  parent_id text,
  user_message text not null default '',
  assistant_message text not null default '',
  model text not null default '',
  provider_id text not null default '',
  status text not null,
  error text,
  usage_json text,
  position_json text,
  size_json text,
  attachments_json text,
  sources_json text,
  created_at bigint not null,
  updated_at bigint not null,
  primary key (user_id, id)
);

create table public.providers (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  id text not null collate "C",
  type text not null,
  name text not null,
  base_url text,
  models_json text not null,
  enabled boolean not null,
  created_at bigint not null,
  updated_at bigint not null,
  primary key (user_id, id)
);

create table public.memories (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  id text not null collate "C",
  content text not null,
  source_canvas_id text not null,
  source_node_id text,
  branch_json text,
  created_at bigint not null,
  updated_at bigint not null,
  primary key (user_id, id)
);

create table public.settings (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  key text not null collate "C",
  value text not null,
  updated_at bigint not null,
  primary key (user_id, key)
);

create table public.tombstones (
  user_id uuid not null default auth.uid() references auth.users (id) on delete cascade,
  entity text not null collate "C"
    check (entity in ('canvases', 'nodes', 'providers', 'provider_secrets', 'memories', 'settings')),
  entity_id text not null collate "C",
  deleted_at bigint not null,
  primary key (user_id, entity, entity_id)
);

-- One index for each way of paging. Cards are long, and devices first ask for their versions alone: these are
-- answered from the index, without touching a card.
create index canvases_by_time on public.canvases (user_id, updated_at, id);
create index nodes_by_time on public.nodes (user_id, updated_at, id) include (status);
create index providers_by_time on public.providers (user_id, updated_at, id);
create index memories_by_time on public.memories (user_id, updated_at, id);
create index settings_by_time on public.settings (user_id, updated_at, key);
create index tombstones_by_time on public.tombstones (user_id, deleted_at, entity, entity_id);

alter table public.canvases enable row level security;
alter table public.nodes enable row level security;
alter table public.providers enable row level security;
alter table public.memories enable row level security;
alter table public.settings enable row level security;
alter table public.tombstones enable row level security;

create policy "own rows" on public.canvases to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.nodes to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.providers to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.memories to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.settings to authenticated using (user_id = (select auth.uid()));
create policy "own rows" on public.tombstones to authenticated using (user_id = (select auth.uid()));

grant select, insert, update, delete
  on public.canvases, public.nodes, public.providers, public.memories, public.settings, public.tombstones
  to authenticated;
