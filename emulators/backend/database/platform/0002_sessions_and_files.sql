-- What the platform's sign-in and its file storage keep for themselves.

alter table auth.users add column name text not null default '';

create table auth.sessions (
  id uuid primary key,
  user_id uuid not null references auth.users (id) on delete cascade,
  client_id text,
  created_at timestamptz not null default now()
);

-- Used tokens stay, so that a second use can be told from a wrong token.
create table auth.refresh_tokens (
  digest text primary key,
  session_id uuid not null references auth.sessions (id) on delete cascade,
  used boolean not null default false
);

-- Names the bytes that belong to the row.
alter table storage.objects add column version text not null;
