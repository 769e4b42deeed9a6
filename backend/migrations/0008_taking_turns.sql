-- A device's writes take their turn before they lock any row. While only the stamp of a row did, two devices could each hold
-- what the other one waited for: one the day that it changes, the other the turn in which it adds moments to that day.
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
