/*
 * Builds the table of named icons from SVG files that the bundler takes in as text, and a few
 * ready-made addresses beside it. Each row names an id, a paint and a file; iconAsset looks the
 * text up in sources and makes a frozen asset, with raw for drawing in the page and url for use as
 * an image. The table is built while the module loads, so the constants must stand in this order:
 * sources and rows before skinIconAssets, and that before the addresses taken from it.
 */
import { svgDataUrl } from './svg-data-url.ts';
import claudeLogo from '#app-shared/assets/img/models/claude.svg?raw';
import geminiLogo from '#app-shared/assets/img/models/gemini.svg?raw';
import gptLogo from '#app-shared/assets/img/models/gpt.svg?raw';
import grokLogo from '#app-shared/assets/img/models/grok.svg?raw';

/** One icon that is drawn in the colour of its surroundings. */
export interface SkinIconAsset {
  readonly id: string;
  /** The icon as an image, in its own colours. */
  readonly url: string;
  /**
   * The text that sanitizeSkinSvg takes; for the two-toned logo it differs from what url shows.
   */
  readonly raw: string;
  readonly classification: 'recolorable';
  readonly sourcePath: string;
  /**
   * Which of the two colours is replaced by the surrounding one; the other stays as drawn.
   */
  readonly paint: 'fill' | 'stroke';
  /** Only the shapes of this class take the surrounding colour. */
  readonly recolorClass?: string;
}

/**
 * The file is a path below the image folder without its ending, such as localCli/check.
 */
type Row = readonly [id: string, paint: SkinIconAsset['paint'], file: string, recolorClass?: string];

/**
 * Vite replaces this call when it builds, so the pattern has to be a literal. The keys are the
 * paths as matched, with the same leading dots, and iconAsset must spell them alike. A star stands
 * for one folder level, so a file placed deeper is not found. Being eager, the texts are there at
 * once and need no await.
 */
const sources = import.meta.glob<string>('../../../../app-shared/src/assets/img/*/*.svg', {
  query: '?raw',
  import: 'default',
  eager: true,
});

/**
 * The key is what the code uses, and the id and the file may differ from it: creditCup has the id
 * localCli.cup, and collapse is drawn from localCli/dock-left. Spelling counts down to capitals,
 * as in localCli/Select. The fourth entry is for icons of which only one class follows the
 * surroundings, as with the class face of incognitoLogo. With satisfies the rows are checked
 * against Row while the exact keys remain for SkinIconName.
 */
const rows = {
  incognitoLogo: ['localCli.incognitoLogo', 'fill', 'localCli/ghost-logo', 'face'],
  toolsSelect: ['localCli.toolsSelect', 'stroke', 'localCli/tools-select'],
  chatAvatar: ['localCli.chatAvatar', 'fill', 'localCli/chat-avatar'],
  planCoins: ['localCli.planCoins', 'stroke', 'localCli/coin-a-lot'],
  planAddCircle: ['localCli.planAddCircle', 'stroke', 'localCli/add-circle-plan'],
  guidanceGift: ['localCli.guidanceGift', 'stroke', 'localCli/gift'],
  guidanceKey: ['localCli.guidanceKey', 'stroke', 'localCli/key'],
  creditCup: ['localCli.cup', 'stroke', 'localCli/cup'],
  creditSparks: ['localCli.sparks-2-points', 'fill', 'localCli/sparks-2-points'],
  fileWorkbenchCollapse: ['cliFile.menu-arrow-left', 'stroke', 'cliFile/menu-arrow-left'],
  fileDownload: ['cliFile.download', 'stroke', 'cliFile/download'],
  fileMaximize: ['cliFile.maximize-broken', 'stroke', 'cliFile/maximize-broken'],
  fileMinimize: ['cliFile.minisize-broken', 'stroke', 'cliFile/minisize-broken'],
  fileMenu: ['cliFile.menu-skew', 'stroke', 'cliFile/menu-skew'],
  fileRefresh: ['cliFile.refresh-horizontal', 'stroke', 'cliFile/refresh-horizontal'],
  fileGeneric: ['localCli.file', 'stroke', 'localCli/file'],
  subagentChat1: ['chatInfo.subagentChat1', 'stroke', 'chatInfo/sub-agent-chat1', 'a'],
  subagentChat2: ['chatInfo.subagentChat2', 'stroke', 'chatInfo/sub-agent-chat2', 'a'],
  subagentChat3: ['chatInfo.subagentChat3', 'stroke', 'chatInfo/sub-agent-chat3', 'a'],
  detailClose: ['cliFile.detailClose', 'stroke', 'cliFile/dock-left'],
  hintClose: ['chatInfo.hintClose', 'fill', 'chatInfo/info-tip-close'],
  integrationPlug: ['localCli.integrationPlug', 'stroke', 'localCli/integration-plug'],
  planToggle: ['chatInfo.planToggle', 'fill', 'chatInfo/task-arrow-down'],
  planPending: ['chatInfo.planPending', 'stroke', 'chatInfo/task-round-outline'],
  flagFly: ['chatInfo.flagFly', 'stroke', 'chatInfo/flag-fly'],
  gitChange: ['chatInfo.gitChange', 'stroke', 'chatInfo/git-change'],
  gitCommit: ['chatInfo.gitCommit', 'stroke', 'chatInfo/git-commit'],
  gitDatabase: ['chatInfo.gitDatabase', 'stroke', 'chatInfo/git-database'],
  gitMerge: ['chatInfo.gitMerge', 'stroke', 'chatInfo/git-merge'],
  infoArrowRight: ['chatInfo.infoArrowRight', 'fill', 'chatInfo/info-arrow-right'],
  infoMcp: ['chatInfo.infoMcp', 'stroke', 'chatInfo/info-mcp'],
  infoPlug: ['chatInfo.infoPlug', 'stroke', 'chatInfo/info-plug'],
  infoTools: ['chatInfo.infoTools', 'stroke', 'chatInfo/info-tools'],
  subAgent: ['chatInfo.subAgent', 'stroke', 'chatInfo/sub-agent'],
  subTask: ['chatInfo.subTask', 'stroke', 'chatInfo/sub-task'],
  sessionSummary: ['chatInfo.sessionSummary', 'fill', 'chatInfo/chat-info'],
  colorsPalette: ['localCli.colorsPalette', 'stroke', 'localCli/colors-palette'],
  colors: ['localCli.colors', 'stroke', 'localCli/colors'],
  sunny: ['localCli.sunny', 'stroke', 'localCli/sunny'],
  moon: ['localCli.moon', 'stroke', 'localCli/moon'],
  select: ['localCli.select', 'fill', 'localCli/Select'],
  addChat: ['localCli.addChat', 'stroke', 'localCli/addchat'],
  collapse: ['localCli.collapse', 'stroke', 'localCli/dock-left'],
  ghost: ['localCli.ghost', 'fill', 'localCli/ghost'],
  credits: ['localCli.credits', 'fill', 'localCli/credits'],
  folderOpen: ['localCli.folderOpen', 'stroke', 'localCli/folder-open'],
  folder: ['localCli.folder', 'stroke', 'localCli/folder'],
  pin: ['localCli.pin', 'stroke', 'localCli/pin'],
  threeDots: ['localCli.threeDots', 'stroke', 'localCli/three-dots-vertical'],
  arrowDown: ['localCli.arrowDown', 'fill', 'localCli/arrow-single-down'],
  hand: ['localCli.hand', 'stroke', 'localCli/hand-narrow'],
  shieldCheck: ['localCli.shieldCheck', 'stroke', 'localCli/shield-check'],
  unlock: ['localCli.unlock', 'stroke', 'localCli/unlock-narrow'],
  pinOff: ['localCli.pinOff', 'stroke', 'localCli/pin-off'],
  edit: ['localCli.edit', 'stroke', 'localCli/edit-narrow-circle'],
  copySider: ['localCli.copySider', 'stroke', 'localCli/copy-sider'],
  none: ['localCli.none', 'stroke', 'localCli/none'],
  empty: ['localCli.empty', 'fill', 'localCli/empty'],
  notice: ['localCli.notice', 'stroke', 'localCli/notice'],
  arrowRight: ['localCli.arrowRight', 'fill', 'localCli/arrow-single-right'],
  trash: ['localCli.trash', 'stroke', 'localCli/trash-line-forever'],
  gift: ['localCli.gift', 'stroke', 'localCli/gift-g'],
  userSide: ['localCli.userSide', 'stroke', 'localCli/user-side'],
  settingSide: ['localCli.settingSide', 'stroke', 'localCli/setting-side'],
  helpSide: ['localCli.helpSide', 'stroke', 'localCli/help-side'],
  loginoutSide: ['localCli.loginoutSide', 'stroke', 'localCli/loginout-side'],
  externalLinks: ['localCli.externalLinks', 'fill', 'localCli/external-links'],
  add: ['localCli.add', 'stroke', 'localCli/add'],
  send: ['localCli.send', 'fill', 'localCli/sendBtn'],
  folderSelect: ['localCli.folderSelect', 'stroke', 'localCli/folder-select'],
  folderInput: ['localCli.folderInput', 'stroke', 'localCli/folder-input'],
  search: ['localCli.search', 'stroke', 'localCli/search'],
  diyModel: ['localCli.diyModel', 'stroke', 'localCli/diyModel'],
  reloadReverse: ['localCli.reloadReverse', 'stroke', 'localCli/reload-reverse'],
  download: ['localCli.download', 'stroke', 'localCli/download'],
  imageSquare: ['localCli.imageSquare', 'stroke', 'localCli/image-square'],
  downloadSquare: ['localCli.downloadSquare', 'stroke', 'localCli/download-square'],
  folderUpload: ['localCli.folderUpload', 'stroke', 'localCli/folder-upload'],
  infoSquare: ['localCli.infoSquare', 'stroke', 'localCli/info-square'],
  check: ['localCli.check', 'stroke', 'localCli/check'],
  addSquare: ['localCli.addSquare', 'stroke', 'localCli/add-square'],
  modal: ['localCli.modal', 'stroke', 'localCli/modal'],
  about: ['localCli.about', 'fill', 'localCli/about'],
} as const satisfies Record<string, Row>;

export type SkinIconName = keyof typeof rows;

/**
 * The names are lost in Object.fromEntries, so the cast brings them back; it holds because every
 * row is mapped. A row without a file makes iconAsset throw here, so the mistake shows when the
 * module loads and not when the icon is first drawn.
 */
export const skinIconAssets = Object.freeze(
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, iconAsset(row)])),
) as Readonly<Record<SkinIconName, SkinIconAsset>>;

/** Icons that screens show as plain images. */
export const looseIconUrls = Object.freeze({
  diyModel: skinIconAssets.diyModel.url,
  arrowRight: skinIconAssets.arrowRight.url,
  shieldCheck: skinIconAssets.shieldCheck.url,
  hand: skinIconAssets.hand.url,
  fileGeneric: skinIconAssets.fileGeneric.url,
  planToggle: skinIconAssets.planToggle.url,
  infoSquare: skinIconAssets.infoSquare.url,
  none: skinIconAssets.none.url,
  infoArrowRight: skinIconAssets.infoArrowRight.url,
  folderInput: skinIconAssets.folderInput.url,
  collapse: skinIconAssets.collapse.url,
  check: skinIconAssets.check.url,
  trash: skinIconAssets.trash.url,
  unlock: skinIconAssets.unlock.url,
});

/**
 * Works on the exact text #313131: an icon whose colour is written otherwise comes out unchanged
 * and without an error. The colour goes into the text because an image cannot inherit one from the
 * page.
 */
const recoloured = (asset: SkinIconAsset, colour: string): string =>
  svgDataUrl(asset.raw.replaceAll('#313131', colour));

export const addIconUrl = recoloured(skinIconAssets.add, '#8e8e8e');

/** The marks of the model families, in colours of their own. */
export const claudeLogoUrl = svgDataUrl(claudeLogo);
/**
 * These logos are no assets of the table and have only an address here, so they carry no paint or
 * class for recolouring.
 */
export const geminiLogoUrl = svgDataUrl(geminiLogo);
export const gptLogoUrl = svgDataUrl(gptLogo);
export const grokLogoUrl = svgDataUrl(grokLogo);

function iconAsset([id, paint, file, recolorClass]: Row): SkinIconAsset {
  // For check this is ../../../../app-shared/src/assets/img/localCli/check.svg, one of the keys of
  // the glob above.
  const source = sources[`../../../../app-shared/src/assets/img/${file}.svg`];
  if (source === undefined) throw new Error(`No source for the icon ${id}`);
  // An absent recolorClass leaves the key out altogether, as spreading undefined adds nothing. The
  // change to raw replaces the first match only and leaves icons without that text as they are.
  return Object.freeze({
    id,
    // Made when it is needed, which is seldom: the page has hundreds of icons.
    get url() {
      // Encodes the source and not raw: an image is a document of its own and cannot see the
      // page's custom property that raw may hold.
      return svgDataUrl(source);
    },
    // The body of the two-toned logo follows the skin as well.
    raw: source.replace('fill:#e6e6e6', 'fill:var(--varlune-skin-color__incognitoLogo__body)'),
    classification: 'recolorable',
    sourcePath: `assets/img/${file}.svg`,
    paint,
    ...(recolorClass && { recolorClass }),
  });
}
