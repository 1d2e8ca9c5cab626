-- A number for each account and table that changes with every write, in the same transaction. Devices compare these
-- numbers every few seconds and pull only the tables that moved.

create table private.sync_counters (
  user_id uuid not null references auth.users (id) on delete cascade,
  table_name text not null,
  revision bigint not null,
  primary key (user_id, table_name)
);

alter table private.sync_counters enable row level security;

-- Runs once for each statement, however many rows it wrote.
create function private.count_revision() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  if tg_op = 'DELETE' then
    -- Never a new counter here: when an account is removed with its rows, there is no account left to count for.
    update private.sync_counters set revision = revision + 1
    where table_name = tg_table_name and user_id in (select user_id from changed);
  else
    insert into private.sync_counters as counter (user_id, table_name, revision)
    select distinct user_id, tg_table_name::text, 1 from changed
    on conflict (user_id, table_name) do update set revision = counter.revision + 1;
  end if;
  return null;
end
$$;

do $$
declare
  synced text;
begin
  foreach synced in array array[
    'public.canvases', 'public.nodes', 'public.providers', 'private.provider_secrets',
    'public.memories', 'public.settings', 'public.tombstones'
  ] loop
    execute format('create trigger count_inserts after insert on %s referencing new table as changed
      for each statement execute function private.count_revision()', synced);
    execute format('create trigger count_updates after update on %s referencing new table as changed
      for each statement execute function private.count_revision()', synced);
    execute format('create trigger count_deletes after delete on %s referencing old table as changed
      for each statement execute function private.count_revision()', synced);
  end loop;
end
$$;

-- Every table always has its entry, and every number is a text: the clients refuse any other form.
create function public.sync_revisions() returns jsonb
language sql stable security definer set search_path = '' as $$
  select jsonb_object_agg(synced.name, coalesce(counter.revision, 0)::text)
  from unnest(array[
    'canvases', 'nodes', 'providers', 'provider_secrets', 'memories', 'settings', 'tombstones'
  ]) as synced (name)
  left join private.sync_counters as counter on counter.user_id = auth.uid() and counter.table_name = synced.name
$$;

grant execute on function public.sync_revisions to authenticated;
