import { readFileSync } from "node:fs";
import { getCACertificates, setDefaultCACertificates } from "node:tls";

/**
 * Has this process's requests trust the certificates that the person's network needs. Node looks for them only while it
 * starts, when their shell's variables may not be known yet, and the packed application's not even then.
 */
export function trustExtraCertificates({ NODE_EXTRA_CA_CERTS: path }: NodeJS.ProcessEnv): void {
  if (!path) return;
  try {
    setDefaultCACertificates([...getCACertificates("default"), readFileSync(path, "utf8")]);
  } catch (error) {
    process.emitWarning(`The certificates of NODE_EXTRA_CA_CERTS can't be used: ${error}`);
  }
}
