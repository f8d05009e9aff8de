import { crc32, deflateRawSync } from "node:zlib";

export type ZipEntry = {
  name: string;
  content: string | Buffer;
  /** Makes the archive lie about the entry's unpacked size. */
  claimedSize?: number;
  /** What kind of file it is, as Unix has it. */
  mode?: number;
};

/** A zip archive with one entry. */
export function zipOf(name: string, content: string | Buffer, more: Pick<ZipEntry, "claimedSize"> = {}): Buffer {
  return zipOfEntries([{ name, content, ...more }]);
}

export function zipOfEntries(entries: readonly ZipEntry[]): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, content, claimedSize, mode = 0 } of entries) {
    const bytes = Buffer.from(content);
    const packed = deflateRawSync(bytes);
    const fileName = Buffer.from(name);
    // What the entry's own header and the directory share: version, flags, method, time, checksum, sizes, name length.
    const entry = Buffer.alloc(26);
    entry.writeUInt16LE(20, 0);
    entry.writeUInt16LE(8, 4);
    entry.writeUInt32LE(crc32(bytes), 10);
    entry.writeUInt32LE(packed.length, 14);
    entry.writeUInt32LE(claimedSize ?? bytes.length, 18);
    entry.writeUInt16LE(fileName.length, 22);
    const place = Buffer.alloc(14);
    place.writeUInt32LE((mode << 16) >>> 0, 6);
    place.writeUInt32LE(offset, 10);
    const file = Buffer.concat([Buffer.from("PK\x03\x04"), entry, fileName, packed]);
    files.push(file);
    directory.push(Buffer.from("PK\x01\x02\x14\x00"), entry, place, fileName);
    offset += file.length;
  }
  const list = Buffer.concat(directory);
  const end = Buffer.alloc(22);
  end.write("PK\x05\x06");
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(list.length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...files, list, end]);
}
