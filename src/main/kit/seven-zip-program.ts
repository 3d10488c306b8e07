/**
 * 7-Zip as a program of its own, the same on every system. It takes the switches that 7-Zip takes, with the archive at
 * their end, and sees of this computer only the archive's folder and the one to unpack into.
 */
import { basename, dirname } from 'node:path';
import startSevenZip from '7z-wasm';

const switches = process.argv.slice(2);
const archive = switches.pop() ?? '';
// Nobody answers when it asks for a password.
const { FS, NODEFS, callMain } = await startSevenZip({ stdin: () => null as unknown as number });

const { chmod } = FS;
// It knows no mask and would let everybody write.
FS.chmod = (path, mode, dontFollow) => chmod(path, mode & ~0o022, dontFollow);

const show = (folder: string, name: string): string => {
  FS.mkdir(name);
  FS.mount(NODEFS, { root: folder }, name);
  return name;
};
const from = show(dirname(archive), '/archive');
const shown = switches.map((text) => (text.startsWith('-o') ? `-o${show(text.slice(2), '/content')}` : text));
callMain([...shown, `${from}/${basename(archive)}`]);
