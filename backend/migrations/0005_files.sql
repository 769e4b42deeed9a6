-- Encrypted images lie in "entry-attachments", in a folder named after their user: "<user id>/<attachment id>.ovat".
-- The limit is the largest image that a device makes, 5 MiB, with its encryption around it.
insert into storage.buckets (id, name, public, file_size_limit, allowed_mime_types) values
  ('entry-attachments', 'entry-attachments', false, 5 * 1024 * 1024 + 64, array['application/octet-stream']),
  ('changelog-assets', 'changelog-assets', true, 5 * 1024 * 1024, array['image/png', 'image/jpeg', 'image/webp']);

create policy own_attachments_read on storage.objects for select to authenticated
  using (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);
create policy own_attachments_upload on storage.objects for insert to authenticated
  with check (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);
create policy own_attachments_remove on storage.objects for delete to authenticated
  using (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);

-- "changelog-assets" holds the pictures of the release notes. It is read by its public address and written by the team
-- alone, so it has no policy.
