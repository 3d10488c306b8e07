/*
 * Supplies the built-in pictures of avatars as plain data and small SVG drawings turned into data
 * URLs, and decides which files may serve as a picture. A preset gives the disc, either as two
 * colours or as an image, and its dark flag tells which of the two eye overlays belongs on it.
 * Everything but the file check is computed once, when the module loads.
 */
import avatar0 from '#pages/assets/img/avatar/avatar-0.svg?url';
import { svgDataUrl } from '#pages/assets/icons/svg-data-url.ts';

export interface AvatarPreset {
  readonly background?: string;
  readonly border?: string;
  readonly image?: string;
  /** The disc is dark: its eyes are light. */
  readonly dark?: boolean;
}

/** The default pictures of agents, numbered from 1; the same in every skin. */
export const avatarPresets: readonly AvatarPreset[] = [
  { background: '#CBE1CF', border: '#669C70' },
  { background: '#DED8F2', border: '#978CBA' },
  { background: '#CCDDEB', border: '#819CB2' },
  { background: '#EBCCEA', border: '#B081B2' },
  { background: '#E1DDCB', border: '#B8AE79' },
  { background: '#FFFFFF', border: '#989898' },
  { background: '#727376', border: '#000000', dark: true },
  { image: avatar0, dark: true },
];

/**
 * The overlay's keys name the colour of the eyes, not of the disc: a preset marked dark takes the
 * light ones.
 */
const eyes = (colour: string): string =>
  svgDataUrl(
    `<svg xmlns="http://www.w3.org/2000/svg" width="60" height="60" viewBox="0 0 60 60">
      <path d="M23 25v10M37 25v10" fill="none" stroke="${colour}" stroke-width="5" stroke-linecap="round"/>
    </svg>`,
  );
/** Lies over the whole disc of a preset. */
export const avatarEyeOverlay = { dark: eyes('#2b2b2b'), light: eyes('#fff') };

export const avatarEditIcon = svgDataUrl(
  `<svg xmlns="http://www.w3.org/2000/svg" width="11" height="11" viewBox="0 0 24 24">
    <path d="M17 3a2.8 2.8 0 0 1 4 4L8 20l-5.5 1.5L4 16z" fill="none" stroke="#fff" stroke-width="2.6" stroke-linejoin="round"/>
  </svg>`,
);

/** A person without a picture. */
export const defaultUserAvatarIcon = svgDataUrl(
  `<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24">
    <g fill="#4a4a4a"><circle cx="12" cy="7.5" r="4.5"/><path d="M3 21a9 7.5 0 0 1 18 0c0 .8-.5 1-1 1H4c-.5 0-1-.2-1-1z"/></g>
  </svg>`,
);

const pictureTypes = ['image/jpeg', 'image/png', 'image/webp'];
const largestPicture = 2 * 1024 * 1024;
/**
 * Goes by the type and size that the File reports, without reading its content. Exactly 2097152
 * bytes still pass, one more does not.
 */
export const isAvatarFile = ({ type, size }: File): boolean => pictureTypes.includes(type) && size <= largestPicture;
