/*
 * Shows file and error dialogs by turning one request into the forms that the portal, zenity and
 * kdialog understand. A file choice first goes to the portal over the session bus; when that fails
 * for whatever reason, the programs are tried in turn. Cancelling is an answer and not a failure,
 * so it ends the search and gives an empty result. Error messages go straight to the programs.
 */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import {
  type Dialogs,
  DialogUnavailableError,
  type ErrorMessage,
  type FileFilter,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from '../ports.ts';
import { type Environment, runProgram } from '../programs.ts';
import { type Bus, variant, variantValue } from './bus.ts';

const PORTAL = 'org.freedesktop.portal.Desktop';
const PORTAL_PATH = '/org/freedesktop/portal/desktop';
const CHOOSER = { destination: PORTAL, path: PORTAL_PATH, interface: 'org.freedesktop.portal.FileChooser' };
/**
 * Both the response code of the portal and the exit code of the two programs when the user
 * cancels.
 */
const CANCELLED = 1;

/**
 * One request in three forms: options for the portal, wrapped as variants, and arguments for
 * either program.
 */
interface FileChoice {
  readonly portalMethod: 'OpenFile' | 'SaveFile';
  readonly portalOptions: Readonly<Record<string, unknown>>;
  readonly zenity: readonly string[];
  readonly kdialog: readonly string[];
}

/** The desktop's own dialogs: its portal, else the small programs that desktops bring for scripts. */
export class LinuxDialogs implements Dialogs {
  readonly #bus: Bus;
  readonly #environment: Environment;

  constructor(bus: Bus, environment: Environment) {
    this.#bus = bus;
    this.#environment = environment;
  }

  /**
   * The separator for zenity is a real line break, because the output is later split at line
   * breaks. For kdialog '--separate-output' has the same effect.
   */
  open({ title, select, multiple = false, filters = [] }: OpenDialogOptions): Promise<string[]> {
    const directory = select === 'folder';
    return this.#choose(
      {
        portalMethod: 'OpenFile',
        portalOptions: {
          directory: variant('b', directory),
          multiple: variant('b', multiple),
          ...portalFilters(filters),
        },
        zenity: [
          ...(directory ? ['--directory'] : []),
          ...(multiple ? ['--multiple', '--separator=\n'] : []),
          ...zenityFilters(filters),
        ],
        kdialog: [
          ...(multiple ? ['--multiple', '--separate-output'] : []),
          ...(directory ? ['--getexistingdirectory', '.'] : ['--getopenfilename', '.', ...kdialogFilters(filters)]),
        ],
      },
      title,
    );
  }

  async save({ title, defaultName, filters = [] }: SaveDialogOptions): Promise<string | undefined> {
    // Cancelling gives an empty list, so the path is then undefined.
    const [path] = await this.#choose(
      {
        portalMethod: 'SaveFile',
        portalOptions: { current_name: variant('s', defaultName), ...portalFilters(filters) },
        zenity: ['--save', '--confirm-overwrite', `--filename=${defaultName}`, ...zenityFilters(filters)],
        kdialog: ['--getsavefilename', defaultName, ...kdialogFilters(filters)],
      },
      title,
    );
    return path;
  }

  async showError({ title, message }: ErrorMessage): Promise<void> {
    // Without '--no-markup' zenity would read characters such as "<" in the message as markup.
    await this.#runDialogProgram({
      zenity: ['--error', `--title=${title}`, `--text=${message}`, '--no-markup'],
      kdialog: ['--title', title, '--error', message],
    });
  }

  async #choose(choice: FileChoice, title: string): Promise<string[]> {
    try {
      // The await is needed: without it a rejected promise would leave the try block and the
      // programs would not be tried.
      return await this.#chooseByPortal(choice, title);
    } catch {
      const output = await this.#runDialogProgram({
        zenity: ['--file-selection', `--title=${title}`, ...choice.zenity],
        kdialog: ['--title', title, ...choice.kdialog],
      });
      // Output ends with a line break: "/a\n/b\n" splits into "/a", "/b" and an empty text, which
      // is dropped. The empty output of a cancelled dialog becomes an empty list the same way.
      return output.split('\n').filter((path) => path !== '');
    }
  }

  async #chooseByPortal({ portalMethod, portalOptions }: FileChoice, title: string): Promise<string[]> {
    // Hyphens are not allowed in a D-Bus object path, and the token becomes part of one.
    const token = `t${randomUUID().replaceAll('-', '')}`;
    // ":1.42" becomes "1_42", the form in which the portal puts its caller into the request path.
    const caller = (await this.#bus.uniqueName()).slice(1).replaceAll('.', '_');
    const request = { path: `${PORTAL_PATH}/request/${caller}/${token}`, interface: 'org.freedesktop.portal.Request' };
    const { promise: response, resolve } = Promise.withResolvers<unknown[]>();
    // Subscribes before asking, since the portal may respond before its reply to the call has been
    // handled. That is why the path is worked out here and not taken from the reply.
    const unsubscribe = await this.#bus.subscribe(request, 'Response', resolve);
    try {
      // The token makes the portal use the path computed above.
      const options = { ...portalOptions, handle_token: variant('s', token), modal: variant('b', true) };
      await this.#bus.call(CHOOSER, portalMethod, 'ssa{sv}', ['', title, options]);
      // Has no time limit, because the user may take as long as they like. The limit of the call
      // above covers just the start of the dialog.
      const [code, results] = await response;
      if (code === CANCELLED) return [];
      // Leads the caller to the programs, unlike cancelling.
      if (code !== 0) throw new Error('the portal could not show its dialog');
      const uris = variantValue((results as Record<string, unknown>).uris) as string[];
      return uris.map((uri) => fileURLToPath(uri));
    } finally {
      // Runs after a failed call as well, so no subscription is left behind.
      unsubscribe();
    }
  }

  /** Nothing when the user cancelled. */
  async #runDialogProgram(argumentsOf: Readonly<Record<'zenity' | 'kdialog', readonly string[]>>): Promise<string> {
    for (const program of ['zenity', 'kdialog'] as const) {
      // A program that cannot be started counts like one that ended with an unexpected code: the
      // next one gets its turn.
      const end = await runProgram(program, argumentsOf[program], { environment: this.#environment }).catch(
        () => undefined,
      );
      if (end?.exitCode === 0) return end.output;
      // Stops here, so that a user who cancelled is not asked again by the other program.
      if (end?.exitCode === CANCELLED) return '';
    }
    throw new DialogUnavailableError('this desktop has neither a file portal nor zenity or kdialog');
  }
}

const patterns = ({ extensions }: FileFilter): string[] => extensions.map((extension) => `*.${extension}`);

const portalFilters = (filters: readonly FileFilter[]): Record<string, unknown> => {
  // Leaves the option out altogether instead of sending an empty list.
  if (filters.length === 0) return {};
  // A filter "Images" for png becomes ['Images', [[0, '*.png']]].
  const list = filters.map((filter) => [filter.name, patterns(filter).map((pattern) => [0, pattern])]);
  return { filters: variant('a(sa(us))', list) };
};

/**
 * Gives one argument per filter, such as "--file-filter=Images | *.png *.jpg".
 */
const zenityFilters = (filters: readonly FileFilter[]): string[] =>
  filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter).join(' ')}`);

/**
 * Gives a single argument with one filter per line, such as "Images (*.png *.jpg)".
 */
const kdialogFilters = (filters: readonly FileFilter[]): string[] =>
  filters.length === 0 ? [] : [filters.map((filter) => `${filter.name} (${patterns(filter).join(' ')})`).join('\n')];
