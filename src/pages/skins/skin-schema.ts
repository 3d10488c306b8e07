/*
 * Describes the shape of a skin in a small part of JSON schema and checks values of unknown origin
 * against it. `schemaErrors` judges one value and passes an object on to `memberErrors`, which
 * calls it again for the members that have a rule, with the path grown by one segment. What comes
 * back is plain data, a keyword and a place, and nothing is thrown for a value that does not fit.
 */
import { lowerCaseName, tokenName } from './skin-definition.ts';

/** The keywords of JSON schema that the shape of a skin needs. */
export interface SkinSchema {
  readonly type?: 'object' | 'string' | 'integer';
  readonly required?: readonly string[];
  readonly properties?: Readonly<Record<string, SkinSchema>>;
  readonly additionalProperties?: boolean | SkinSchema;
  readonly propertyNames?: SkinSchema;
  readonly enum?: readonly string[];
  readonly pattern?: string;
  readonly minLength?: number;
  readonly minimum?: number;
}

export interface SchemaError {
  readonly keyword: keyof SkinSchema;
  /** The place of the failing value as a JSON pointer. */
  readonly instancePath: string;
}

/**
 * A property is required unless `optional` names it, so adding one here makes skins without it
 * invalid.
 */
const object = (properties: Readonly<Record<string, SkinSchema>>, optional: readonly string[] = []): SkinSchema => ({
  type: 'object',
  required: Object.keys(properties).filter((name) => !optional.includes(name)),
  properties,
  additionalProperties: false,
});
/**
 * Without `names` there is no `propertyNames` rule, and any key is accepted.
 */
const mapOf = (values: SkinSchema, names?: string): SkinSchema => ({
  type: 'object',
  additionalProperties: values,
  ...(names && { propertyNames: { pattern: names } }),
});

const text: SkinSchema = { type: 'string' };
const version: SkinSchema = { type: 'integer', minimum: 1 };
/**
 * Only the source of the expression is carried over, so a flag on `lowerCaseName` would have no
 * effect here.
 */
const name: SkinSchema = { type: 'string', pattern: lowerCaseName.source };
const declarations = mapOf(text);
const styleBlock = object(
  { extends: { type: 'string', minLength: 1 }, style: declarations, states: mapOf(declarations) },
  ['extends', 'states'],
);

/**
 * The last `additionalProperties` has to follow the spread, because it replaces the `false` that
 * `object` sets. Unknown members at the top therefore pass this check, while those inside
 * `identity` do not.
 */
export const skinDefinitionSchema: SkinSchema = {
  ...object({
    schemaVersion: version,
    identity: object({
      publisher: name,
      id: name,
      version: { type: 'string', pattern: String.raw`^\d+\.\d+\.\d+(?:-[0-9A-Za-z-]+)?(?:\+[0-9A-Za-z-]+)?$` },
    }),
    compatibility: object({ skinApiVersion: version, targetContractVersion: version }),
    assets: mapOf(
      object(
        {
          type: { enum: ['image', 'font'] },
          source: { type: 'string', minLength: 1 },
          fallback: { type: 'string', pattern: '^builtin://' },
        },
        ['fallback'],
      ),
    ),
    tokens: mapOf(text, tokenName.source),
    recipes: mapOf(styleBlock, lowerCaseName.source),
    targets: mapOf(styleBlock),
    extensions: { type: 'object' },
  }),
  additionalProperties: true,
};

/**
 * Every error of a value, not only the first. The usual validators compile a schema into code, which the content policy
 * of a page forbids.
 */
export function schemaErrors(value: unknown, schema: SkinSchema, instancePath = ''): SchemaError[] {
  const fail = (keyword: keyof SkinSchema): SchemaError => ({ keyword, instancePath });
  // A value of the wrong type gets this one error, since the checks below would make no sense for
  // it.
  if (schema.type && !hasType(value, schema.type)) return [fail('type')];
  if (schema.enum && !schema.enum.includes(value as string)) return [fail('enum')];
  if (typeof value === 'string') {
    if (value.length < (schema.minLength ?? 0)) return [fail('minLength')];
    return schema.pattern && !new RegExp(schema.pattern).test(value) ? [fail('pattern')] : [];
  }
  if (typeof value === 'number') return value < (schema.minimum ?? -Infinity) ? [fail('minimum')] : [];
  return hasType(value, 'object') ? memberErrors(value as Record<string, unknown>, schema, instancePath) : [];
}

function memberErrors(value: Record<string, unknown>, schema: SkinSchema, instancePath: string): SchemaError[] {
  // Own members only: an inherited name such as `toString` does not count as present.
  const missing = (schema.required ?? []).filter((member) => !Object.hasOwn(value, member));
  return [
    ...missing.map((): SchemaError => ({ keyword: 'required', instancePath })),
    ...Object.entries(value).flatMap(([member, content]): SchemaError[] => {
      const named = schema.propertyNames ? schemaErrors(member, schema.propertyNames) : [];
      // A bad name is reported at the object that holds it, and its content is not looked at: a
      // token `color_text` gives `/tokens`.
      if (named.length > 0) return [{ keyword: 'propertyNames', instancePath }];
      // The own-member test keeps a member called `constructor` from finding the one that every
      // object inherits.
      const known = schema.properties && Object.hasOwn(schema.properties, member) && schema.properties[member];
      const rule = known || (schema.additionalProperties ?? true);
      if (rule === false) return [{ keyword: 'additionalProperties', instancePath }];
      return rule === true ? [] : schemaErrors(content, rule, `${instancePath}/${pointerSegment(member)}`);
    }),
  ];
}

/**
 * The tilde has to go first: `a/b` becomes `a~1b`, whereas the other order would turn it into
 * `a~01b`.
 */
const pointerSegment = (member: string): string => member.replaceAll('~', '~0').replaceAll('/', '~1');

function hasType(value: unknown, type: NonNullable<SkinSchema['type']>): boolean {
  if (type === 'integer') return Number.isInteger(value);
  if (type === 'string') return typeof value === 'string';
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
