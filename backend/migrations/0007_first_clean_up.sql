-- Runs the first clean-up, because devices need its time to find out how long they haven't synchronised. Without it, a
-- device that has pushed rows but never pulled any would be treated as a new device after half a year. It would then
-- keep rows that were deleted on other devices.
select orvale_collect_garbage();
