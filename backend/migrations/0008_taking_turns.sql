-- Makes each write take the lock of its user before it locks any row. Before, only orvale_stamp took this lock, after a
-- row was already locked. So two devices could block each other: one had locked an entry and waited for the user's lock,
-- while the other had the user's lock and waited for that entry, to add moments to it.
create function orvale_take_turn() returns trigger language plpgsql as $$
begin
  if auth.uid() is not null and current_setting('orvale.keep_updated_at', true) is distinct from 'on' then
    perform pg_advisory_xact_lock(hashtextextended(auth.uid()::text, 11));
  end if;
  return null;
end $$;

do $$
declare
  stamped_table regclass;
begin
  for stamped_table in select tgrelid from pg_trigger where tgfoid = 'orvale_stamp'::regproc loop
    execute format('create trigger take_turn before insert or update on %s
      for each statement execute function orvale_take_turn()', stamped_table);
  end loop;
end $$;
