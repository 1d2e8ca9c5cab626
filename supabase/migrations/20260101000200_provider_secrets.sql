-- The users' own keys for model providers. The table holds them encrypted; the view of the same name in "public" is
-- what devices read and write, in plain text and only for the key's owner.

create extension if not exists pgcrypto with schema extensions;

create table private.provider_secrets (
  user_id uuid not null references auth.users (id) on delete cascade,
  provider_id text not null collate "C",
  scope text not null,
  api_key bytea,
  -- A single time beyond what a phone can count would stop its whole merge.
  updated_at bigint not null check (updated_at between 0 and 9007199254740990),
  primary key (user_id, provider_id)
);

create index provider_secrets_by_time on private.provider_secrets (user_id, updated_at, provider_id);

alter table private.provider_secrets enable row level security;
create policy "own rows" on private.provider_secrets to authenticated using (user_id = (select auth.uid()));
grant select, insert, update, delete on private.provider_secrets to authenticated;

-- The key of the keys lies in the project's secret store, never in this file or in a dump of the tables.
-- An operator may put one there beforehand.
select vault.create_secret(encode(extensions.gen_random_bytes(32), 'hex'), 'provider_secrets', 'Encrypts provider keys')
where not exists (select from vault.secrets where name = 'provider_secrets');

-- Fails without a master key: an empty answer would store "no key" in place of the user's.
create function private.master_key() returns text
language plpgsql stable set search_path = '' as $$
declare
  master_key text;
begin
  select decrypted_secret into strict master_key from vault.decrypted_secrets where name = 'provider_secrets';
  return master_key;
end
$$;

-- The master key is random and long, so it needs no slow stretching for each row.
create function private.seal_api_key(api_key text) returns bytea
language sql volatile strict security definer set search_path = '' as $$
  select extensions.pgp_sym_encrypt(api_key, private.master_key(), 'cipher-algo=aes256, s2k-mode=1')
$$;

create function private.open_api_key(sealed bytea) returns text
language sql stable strict security definer set search_path = '' as $$
  select extensions.pgp_sym_decrypt(sealed, private.master_key())
$$;

grant execute on function private.seal_api_key, private.open_api_key to authenticated;

create view public.provider_secrets with (security_invoker = true) as
  select user_id, provider_id, scope, private.open_api_key(api_key) as api_key, updated_at
  from private.provider_secrets;
alter view public.provider_secrets alter column user_id set default auth.uid();

create function private.write_provider_secret() returns trigger
language plpgsql set search_path = '' as $$
begin
  if tg_op = 'INSERT' then
    insert into private.provider_secrets (user_id, provider_id, scope, api_key, updated_at)
    values (new.user_id, new.provider_id, new.scope, private.seal_api_key(new.api_key), new.updated_at);
    return new;
  end if;

  -- Unlike a table, a view does not hold the row between the client's condition and the write. The old time does:
  -- when another device was faster, nothing is written and the client learns that it lost.
  if tg_op = 'UPDATE' then
    update private.provider_secrets
    set user_id = new.user_id, provider_id = new.provider_id, scope = new.scope,
        api_key = private.seal_api_key(new.api_key), updated_at = new.updated_at
    where user_id = old.user_id and provider_id = old.provider_id and updated_at = old.updated_at;
    return case when found then new end;
  end if;

  delete from private.provider_secrets
  where user_id = old.user_id and provider_id = old.provider_id and updated_at = old.updated_at;
  return case when found then old end;
end
$$;

create trigger write_provider_secret instead of insert or update or delete on public.provider_secrets
  for each row execute function private.write_provider_secret();

grant select, insert, update, delete on public.provider_secrets to authenticated;

-- A key must not outlive its provider.
create function private.drop_provider_secrets() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from private.provider_secrets as secret using gone
  where secret.user_id = gone.user_id and secret.provider_id = gone.id;
  return null;
end
$$;

create trigger drop_provider_secrets after delete on public.providers
  referencing old table as gone for each statement execute function private.drop_provider_secrets();
