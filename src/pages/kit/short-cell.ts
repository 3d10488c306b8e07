const SHORT_CELL = 8;

/** Chinese may be broken after each sign: beside a long text a short one would stand there as a column. */
export const isShortCell = (text: string): boolean => text.length <= SHORT_CELL;
