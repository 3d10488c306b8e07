import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { Bus } from '#desktop/services/linux/bus.ts';
import { placeAgents } from '../installed-agents.ts';
import { keepAgentsAtHome } from './agent-settings.ts';
import { askPage, processesOf, type RunningProgram, startProgram } from './program.ts';
import { startSurroundings, type Surroundings } from './surroundings.ts';
import { Workbench } from './workbench.ts';

/** One user's computer: the surroundings, a profile, an empty repository to work in, and the running program. */
export class Desk {
  readonly surroundings: Surroundings;
  readonly profile: string;
  readonly home: string;
  readonly project: string;
  program!: RunningProgram;
  workbench!: Workbench;

  private constructor(surroundings: Surroundings) {
    this.surroundings = surroundings;
    this.profile = join(surroundings.folder, 'profile');
    this.project = join(surroundings.folder, 'project');
    this.home = join(this.profile, 'home');
    keepAgentsAtHome(this.home);
    mkdirSync(this.project);
    execFileSync('git', ['init', '--quiet', this.project]);
  }

  /** The program at its very first start. */
  static async untouched(): Promise<Desk> {
    const desk = new Desk(await startSurroundings());
    await desk.start();
    return desk;
  }

  /** The program at its first start, with the agents in their place. */
  static async fresh(options?: Parameters<typeof startSurroundings>[0]): Promise<Desk> {
    const desk = new Desk(await startSurroundings(options));
    placeAgents(desk.home);
    await desk.start();
    return desk;
  }

  /** Ready for a first message: signed in, English, an own provider's model, in the project. */
  static async ready(options?: Parameters<typeof startSurroundings>[0]): Promise<Desk> {
    const desk = await Desk.fresh(options);
    const { workbench } = desk;
    try {
      await workbench.part('localCliWorkspaceSidebar-login').waitFor();
      await workbench.signIn('ann@example.com');
      await workbench.speakEnglish();
      await workbench.addProvider('Workshop', 'key-of-the-workshop');
      await workbench.chooseModel('Workshop', 'claude-sonnet-5');
      await workbench.openProject(desk.project);
      return desk;
    } catch (error) {
      await desk.tellFailure('getting ready');
      await desk.close();
      throw error;
    }
  }

  get page(): Page {
    return this.program.page;
  }

  /** The command lines of what the program has started and what still runs. */
  get processes(): string[] {
    return processesOf(this.profile);
  }

  async start(): Promise<void> {
    this.program = await startProgram(this.surroundings, this.profile);
    this.workbench = new Workbench(this.program.page, this.surroundings);
  }

  /** Ends the page's process. The window gets another page by itself. */
  async crashPage(): Promise<void> {
    const session = await this.page.context().newCDPSession(this.page);
    const crashed = this.page.waitForEvent('crash');
    void session.send('Page.crash').catch(() => {});
    await crashed;
    this.program.page = await this.program.findPage();
    this.workbench = new Workbench(this.page, this.surroundings);
  }

  /** Waits for the desktop's notice that ends so, and clicks on it. */
  async clickNotice(ending: string): Promise<void> {
    const { notices, environment } = this.surroundings;
    const noticeId = () => notices.findIndex((notice) => notice.endsWith(ending)) + 1;
    await expect.poll(noticeId).toBeGreaterThan(0);
    const bus = new Bus(environment.DBUS_SESSION_BUS_ADDRESS);
    const emit = await bus.serve('/org/freedesktop/Notifications', 'org.freedesktop.Notifications', {
      signals: { ActionInvoked: 'us' },
    });
    emit('ActionInvoked', noticeId(), 'default');
    await bus.close();
  }

  /** Attaches files of the disk, by their paths. */
  async attach(...files: string[]): Promise<void> {
    const session = await this.page.context().newCDPSession(this.page);
    const { root } = await session.send('DOM.getDocument');
    const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input[type=file]' });
    await session.send('DOM.setFileInputFiles', { nodeId, files });
    await session.detach();
  }

  /** Names of the attached files that the next page will find. */
  heldFiles(): Promise<string[]> {
    return askPage(this.page, async () => {
      const { promise, resolve } = Promise.withResolvers<(File | ReadonlyMap<string, { id: string }[]>)[]>();
      const keys = Promise.withResolvers<IDBValidKey[]>();
      const opening = indexedDB.open('varlune_kept_files');
      opening.onsuccess = () => {
        const records = opening.result.transaction('varlune_kept_files').objectStore('varlune_kept_files');
        const [all, allKeys] = [records.getAll(), records.getAllKeys()];
        all.onsuccess = () => resolve(all.result);
        allKeys.onsuccess = () => keys.resolve(allKeys.result);
        opening.result.close();
      };
      const [found, places] = await Promise.all([promise, keys.promise]);
      const ids = found
        .flatMap((record) => (record instanceof File ? [] : [...record.values()].flat()))
        .map(({ id }) => id);
      return ids.map((id) => (found[places.findIndex((key) => Array.isArray(key) && key[1] === id)] as File).name);
    });
  }

  /** Quits as the user does, and answers the exit code. */
  quit(): Promise<number | null> {
    void this.page.evaluate(() => window.desktopApi?.quitApp()).catch(() => {});
    return this.program.ended;
  }

  /** Keeps a picture of the window among the results and prints the end of the host's log. */
  async tellFailure(name: string): Promise<void> {
    await this.page.screenshot({ path: `dist/test-results/${name.replaceAll(/\W+/g, '-')}.png` }).catch(() => {});
    console.log(this.program.log.slice(-20).join('\n'));
  }

  async close(): Promise<void> {
    this.program.process.kill();
    await this.program.ended;
    await this.surroundings.stop();
  }
}
