/*
 * Turns the name of an outcome into one complete HTML page in the user's language. ResultPages
 * looks up the texts and the picture for the name, and the template escapes the texts and embeds
 * the pictures as data URLs, so the browser needs no second request. The locale is read anew for
 * each page, while pictures are read from disk once per instance and then kept.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isChineseLocale } from '#app-shared/base/text.ts';

/** What the browser shows at the end of a sign-in or a payment. */
export type ResultPageName = keyof typeof PAGES;

/**
 * The first two entries of a row are keys into the language tables, not texts. Without "as const"
 * they would be plain strings and could not index those tables.
 */
const PAGES = {
  loginSuccess: { pageTitle: 'loginResult', title: 'loginSuccess', face: 'loginSuccess.svg' },
  loginCancelled: { pageTitle: 'loginResult', title: 'loginCancelled', face: 'payFail.svg' },
  loginFailed: { pageTitle: 'loginResult', title: 'loginFailed', face: 'payFail.svg' },
  paymentSuccess: { pageTitle: 'paymentResult', title: 'paymentSuccess', face: 'paySuccess.svg' },
  paymentFailed: { pageTitle: 'paymentResult', title: 'paymentFailed', face: 'payFail.svg' },
} as const;

/**
 * This table sets the shape for the other language: a key added here must be added there too, or
 * the types no longer fit.
 */
const CHINESE = {
  language: 'zh-CN',
  loginResult: '登录结果',
  loginSuccess: '登录成功',
  loginCancelled: '登录取消',
  loginFailed: '登录失败',
  paymentResult: '支付结果',
  paymentSuccess: '支付成功',
  paymentFailed: '支付失败',
  body: '返回 Varlune 继续使用',
  closeHint: '请手动关闭此页面',
};

const ENGLISH: typeof CHINESE = {
  language: 'en',
  loginResult: 'Login Result',
  loginSuccess: 'Login Successful',
  loginCancelled: 'Login Cancelled',
  loginFailed: 'Login Failed',
  paymentResult: 'Payment Result',
  paymentSuccess: 'Payment Successful',
  paymentFailed: 'Payment Failed',
  body: 'Return to Varlune to continue',
  closeHint: 'Please close this page manually.',
};

export class ResultPages {
  readonly #readLocale: () => string;
  /**
   * Also remembers the empty string for a picture that could not be read, so a missing file is not
   * tried again.
   */
  readonly #pictures = new Map<string, string>();

  constructor(readLocale: () => string) {
    this.#readLocale = readLocale;
  }

  /**
   * In English, loginCancelled gives the tab title "Login Result", the heading "Login Cancelled"
   * and the face payFail.svg.
   */
  render(name: ResultPageName): string {
    const texts = this.#texts();
    const { pageTitle, title, face } = PAGES[name];
    return renderResultPage({
      language: texts.language,
      pageTitle: texts[pageTitle],
      title: texts[title],
      body: texts.body,
      closeHint: texts.closeHint,
      background: this.#picture('paymentResultBg.svg'),
      logo: this.#picture('paymentResultLogo.svg'),
      face: this.#picture(face),
    });
  }

  /**
   * A locale that cannot be read must not cost the user the page, so a failure here ends in
   * English.
   */
  #texts(): typeof CHINESE {
    try {
      return isChineseLocale(this.#readLocale()) ? CHINESE : ENGLISH;
    } catch {
      return ENGLISH;
    }
  }

  /** A data URL, as the page outlives the server that sent it; empty when the picture is missing. */
  #picture(file: string): string {
    const known = this.#pictures.get(file);
    // The comparison with undefined matters: an empty string is a remembered result too.
    if (known !== undefined) return known;
    const url = readPicture(join(import.meta.dirname, 'oauth-callback', file));
    this.#pictures.set(file, url);
    return url;
  }
}

function readPicture(path: string): string {
  try {
    return `data:image/svg+xml;base64,${readFileSync(path, 'base64')}`;
  } catch {
    return '';
  }
}

interface ResultPage {
  readonly language: string;
  readonly pageTitle: string;
  readonly title: string;
  readonly body: string;
  readonly closeHint: string;
  readonly background: string;
  readonly logo: string;
  readonly face: string;
}

/**
 * Texts are escaped, but the language and the pictures go in as they are, so they must stay fixed
 * values or base64 data. An empty picture drops its img element or its CSS url. Browsers often
 * refuse close() for a tab that no script opened, so the hint appears half a second after the
 * attempt.
 */
const renderResultPage = ({
  language,
  pageTitle,
  title,
  body,
  closeHint,
  background,
  logo,
  face,
}: ResultPage): string =>
  `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="X-Content-Type-Options" content="nosniff">
<title>${escapeHtml(pageTitle)}</title>
<style>
  body { display: grid; place-items: center; min-width: 625px; min-height: max(100vh, 649px); margin: 0;
    background: #f7f7f7; color: #181818; font: 14px/1.5 system-ui, "PingFang SC", "Microsoft YaHei", sans-serif }
  main { display: flex; flex-direction: column; align-items: center; box-sizing: border-box; width: 625px; height: 649px;
    padding: 48px 24px 24px; border-radius: 24px; background: #fff ${background && `url(${background})`} bottom / cover }
  header { display: flex; flex-direction: column; align-items: center; margin-top: 72px }
  header img { width: 120px }
  h1 { margin: 24px 0 8px; font-size: 24px; font-weight: 500 }
  p { margin: 0; color: #5c5c5c }
  footer { margin-top: auto; color: #5c5c5c; font-size: 12px }
  #hint { height: 20px; margin-top: 4px; font-size: 12px; visibility: hidden }
</style>
</head>
<body>
<main>
${logo && `<img src="${logo}" alt="Varlune" height="32">`}
<header>
${face && `<img src="${face}" alt="" aria-hidden="true">`}
<h1>${escapeHtml(title)}</h1>
</header>
<p>${escapeHtml(body)}</p>
<footer>Varlune Desktop</footer>
<p id="hint">${escapeHtml(closeHint)}</p>
</main>
<script>
  addEventListener('load', () => setTimeout(() => {
    close();
    setTimeout(() => { document.getElementById('hint').style.visibility = 'visible' }, 500);
  }, 3000));
</script>
</body>
</html>
`;

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/**
 * Replaces in a single pass, so the ampersand of a new entity is not escaped again: "<&" becomes
 * "&lt;&amp;".
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (mark) => ENTITIES[mark] ?? mark);
