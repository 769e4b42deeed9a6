-- Devices tell by the clean-up's time how long they were away. Without one, a device that had only sent and never received
-- would be taken for a new one after half a year, and would keep what was deleted elsewhere.
select orvale_collect_garbage();
