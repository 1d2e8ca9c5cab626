-- Files of cards and of agent commands. Each account has a folder named after its id, and reaches no other.

insert into storage.buckets (id, name, public, file_size_limit)
values ('attachments', 'attachments', false, 64 * 1024 * 1024)
on conflict (id) do nothing;

create policy "own attachments" on storage.objects to authenticated
  using (bucket_id = 'attachments' and starts_with(name, (select auth.uid())::text || '/'));
