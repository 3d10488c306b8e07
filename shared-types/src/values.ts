/** The single values with their usual limits, named as the records read best. */
import {
  booleanValue,
  finiteNumberValue,
  identifierValue,
  integerValue,
  labelValue,
  nameValue,
  textValue,
  utcTimestampValue,
} from './codec.ts';

export const text = textValue();
export const identifier = identifierValue();
export const name = nameValue();
export const label = labelValue();
export const shortLabel = labelValue(128);
export const title = labelValue(256);
export const boolean = booleanValue();
export const finiteNumber = finiteNumberValue();
export const integer = integerValue();
export const positiveInteger = integerValue(1);
export const utcTimestamp = utcTimestampValue();
