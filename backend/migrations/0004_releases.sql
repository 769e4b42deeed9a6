-- Release notes, which each new version shows once. Only the team can write them. Everyone can read the published ones,
-- even without signing in.
create table desktop_releases (
  version text not null,
  channel text not null default 'stable',
  status text not null default 'draft' check (status in ('draft', 'published')),
  title text not null,
  summary text not null,
  body text not null,
  highlights jsonb not null default '[]' check (jsonb_typeof(highlights) = 'array'),
  screenshots jsonb not null default '[]' check (jsonb_typeof(screenshots) = 'array'),
  published_at timestamptz,
  primary key (version, channel),
  check (status = 'draft' or published_at is not null)
);
alter table desktop_releases enable row level security;
create policy published_read on desktop_releases for select to anon, authenticated using (status = 'published');
grant select on desktop_releases to anon, authenticated;
