-- Gives the image's roles the stack's password, once its own scripts have made them.
\getenv password POSTGRES_PASSWORD
\getenv jwt_secret JWT_SECRET
ALTER ROLE authenticator PASSWORD :'password';
ALTER ROLE supabase_auth_admin PASSWORD :'password';
ALTER ROLE supabase_storage_admin PASSWORD :'password';
ALTER ROLE postgres PASSWORD :'password';
ALTER DATABASE postgres SET "app.settings.jwt_secret" TO :'jwt_secret';
ALTER DATABASE postgres SET "app.settings.jwt_exp" TO '3600';
-- The realtime server keeps its tables there, and does not start without.
CREATE SCHEMA IF NOT EXISTS _realtime;
