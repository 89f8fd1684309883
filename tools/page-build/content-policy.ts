/** What the built page may load and run. */
export const CONTENT_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self'",
  "connect-src 'self'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  // Letters are drawn at addresses of their own, where the shell has a process for them: one kind on Linux, one elsewhere.
  "frame-src 'self' https://*.invalid velmora-mail:",
].join('; ');
