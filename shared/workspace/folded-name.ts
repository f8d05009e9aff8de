/** A name or path as a disk that ignores letter case finds it, however its accents are composed. */
export function foldedName(name: string): string {
  return name.normalize("NFD").toLowerCase().normalize("NFC");
}
