-- Creates what a hosted project already has before our own migrations run: roles, accounts and file storage.

create role anon nologin;
create role authenticated nologin;
create role service_role nologin bypassrls;

create schema auth;
create schema storage;
grant usage on schema public, auth, storage to anon, authenticated, service_role;
alter default privileges in schema public grant all on tables to anon, authenticated, service_role;
alter default privileges in schema public grant execute on functions to anon, authenticated, service_role;

create table auth.users (
  id uuid primary key default gen_random_uuid(),
  email text not null unique,
  password_hash text,
  provider text not null default 'email',
  email_confirmed_at timestamptz,
  created_at timestamptz not null default now()
);

create table auth.sessions (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references auth.users on delete cascade
);

create table auth.refresh_tokens (
  token_hash text primary key,
  session_id uuid not null references auth.sessions on delete cascade,
  replaced_at timestamptz
);

-- Codes in links, each of which works once. They confirm an email address, set a new password, or finish a Google
-- sign-in.
create table auth.one_time_codes (
  code_hash text primary key,
  purpose text not null check (purpose in ('confirm', 'sign-in')),
  user_id uuid not null references auth.users on delete cascade,
  code_challenge text,
  expires_at timestamptz not null
);

create table auth.signing_key (secret text not null);

create function auth.jwt() returns jsonb language sql stable as $$
  select coalesce(nullif(current_setting('request.jwt.claims', true), ''), '{}')::jsonb
$$;
create function auth.uid() returns uuid language sql stable as $$ select (auth.jwt() ->> 'sub')::uuid $$;

create table storage.buckets (
  id text primary key,
  name text not null unique,
  public boolean not null default false,
  file_size_limit bigint,
  allowed_mime_types text[]
);
grant select on storage.buckets to anon, authenticated, service_role;

create table storage.objects (
  id uuid primary key default gen_random_uuid(),
  bucket_id text not null references storage.buckets,
  name text not null,
  owner_id text,
  metadata jsonb,
  created_at timestamptz not null default now(),
  unique (bucket_id, name)
);
alter table storage.objects enable row level security;
grant all on storage.objects to anon, authenticated, service_role;

create function storage.foldername(name text) returns text[] language sql immutable as $$
  select (string_to_array(name, '/'))[1 : array_length(string_to_array(name, '/'), 1) - 1]
$$;

-- Replaces PostgreSQL's own clock_timestamp() in all requests, because this schema comes first in their search path. So
-- tests can change the server's time.
create schema clock;
grant usage on schema clock to anon, authenticated, service_role;
create function clock.clock_timestamp() returns timestamptz language sql volatile as $$
  select pg_catalog.clock_timestamp()
    + make_interval(secs => coalesce(nullif(current_setting('clock.offset_seconds', true), ''), '0')::float)
$$;
