-- Tables with one row for each user: the encrypted keys of the journal, and the platform and version of the program.

-- The key of the journal (DEK) is encrypted with the user's password, and a second time with the recovery phrase.
-- Nobody can decrypt the journal without one of them.
create table user_keys (
  user_id uuid primary key default auth.uid() references auth.users on delete cascade,
  wrapped_dek text not null,
  salt text not null,
  recovery_wrapped_dek text
);

create table metadata (
  user_id uuid primary key default auth.uid() references auth.users on delete cascade,
  platform text not null,
  app_version text not null
);

do $$
declare
  account_table text;
begin
  foreach account_table in array array['user_keys', 'metadata'] loop
    execute format('alter table %I enable row level security', account_table);
    execute format('create policy own_row_read on %I for select to authenticated
      using (user_id = (select auth.uid()))', account_table);
    execute format('create policy own_row_insert on %I for insert to authenticated
      with check (user_id = (select auth.uid()))', account_table);
    execute format('create policy own_row_update on %I for update to authenticated
      using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()))', account_table);
    execute format('grant select, insert, update on %I to authenticated', account_table);
  end loop;
end $$;
