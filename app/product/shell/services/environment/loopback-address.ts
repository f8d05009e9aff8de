/** Whether a web address can only lead to this computer. */
export function isLoopbackAddress(address: string): boolean {
  const url = URL.parse(address);
  return (
    url !== null && /^https?:$/.test(url.protocol) && /^(127\.0\.0\.1|\[::1\]|(.+\.)?localhost)$/.test(url.hostname)
  );
}
