/** The content policy of the built page. */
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
  // Letters have addresses of their own with separate processes: the first kind on Linux, the second elsewhere.
  "frame-src 'self' https://*.invalid velmora-mail:",
].join('; ');
