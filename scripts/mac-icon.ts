import { readFile, writeFile } from "node:fs/promises";
import sharp from "sharp";

/** The pictures of an icon file, by their type and their width. */
const PICTURES: Record<string, number> = {
  icp4: 16,
  icp5: 32,
  ic07: 128,
  ic08: 256,
  ic09: 512,
  ic10: 1024,
  ic11: 32,
  ic12: 64,
  ic13: 256,
  ic14: 512,
};

/** Makes a Mac's icon file from a drawing: pictures, each behind its type and length, and all behind those of the file. */
export async function writeMacIcon(drawing: string, file: string): Promise<void> {
  const source = await readFile(drawing);
  const pictures = await Promise.all(
    Object.entries(PICTURES).map(async ([type, width]) =>
      block(type, await sharp(source).resize(width).png().toBuffer()),
    ),
  );
  await writeFile(file, block("icns", Buffer.concat(pictures)));
}

function block(type: string, content: Buffer): Buffer {
  const head = Buffer.from(`${type}\0\0\0\0`, "latin1");
  head.writeUInt32BE(content.length + head.length, 4);
  return Buffer.concat([head, content]);
}
