-- Storage for files. "entry-attachments" contains the encrypted images. Their paths begin with the id of their user:
-- "<user id>/<attachment id>.ovat". An image has at most 5 MiB, and its encryption adds 64 bytes.
insert into storage.buckets (id, name, public, file_size_limit, allowed_mime_types) values
  ('entry-attachments', 'entry-attachments', false, 5 * 1024 * 1024 + 64, array['application/octet-stream']),
  ('changelog-assets', 'changelog-assets', true, 5 * 1024 * 1024, array['image/png', 'image/jpeg', 'image/webp']);

create policy own_attachments_read on storage.objects for select to authenticated
  using (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);
create policy own_attachments_upload on storage.objects for insert to authenticated
  with check (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);
create policy own_attachments_remove on storage.objects for delete to authenticated
  using (bucket_id = 'entry-attachments' and (storage.foldername(name))[1] = (select auth.uid())::text);

-- "changelog-assets" contains the images of the release notes. It needs no policies, because everyone can read its
-- public URLs, and only the team can write to it.
