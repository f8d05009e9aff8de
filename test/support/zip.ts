import { crc32, deflateRawSync } from "node:zlib";

/** A zip archive with one entry. `claimedSize` makes it lie about the entry's unpacked size. */
export function zipOf(name: string, content: string | Buffer, { claimedSize }: { claimedSize?: number } = {}): Buffer {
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
  const file = Buffer.concat([Buffer.from("PK\x03\x04"), entry, fileName, packed]);
  const directory = Buffer.concat([Buffer.from("PK\x01\x02\x14\x00"), entry, Buffer.alloc(14), fileName]);
  const end = Buffer.alloc(22);
  end.write("PK\x05\x06");
  end.writeUInt16LE(1, 8);
  end.writeUInt16LE(1, 10);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(file.length, 16);
  return Buffer.concat([file, directory, end]);
}
