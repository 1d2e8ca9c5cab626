-- A hosted project opens each new table and function of "public" to every visitor. Here each migration names
-- what it opens, and to whom; what it forgets stays shut.
alter default privileges in schema public revoke all on tables from anon, authenticated;
alter default privileges in schema public revoke all on sequences from anon, authenticated;
alter default privileges in schema public revoke all on functions from anon, authenticated;
alter default privileges revoke execute on functions from public;

-- What no client may ask for by name lies here: the REST interface serves "public" alone.
create schema private;
grant usage on schema private to authenticated;
