/** A finding about a skin: a stable code, the path of the member from "$", and the names concerned. */
export interface SkinDiagnostic {
  readonly code: SkinDiagnosticCode;
  /**
   * Names are joined as they are, dots included, as in "$.tokens.color.text.primary", so splitting
   * at the dots does not give back the members.
   */
  readonly path: string;
  /**
   * The details of a single finding, such as { supported: 1, actual: 2 } for a version; which
   * names occur depends on the code.
   */
  readonly params?: Readonly<Record<string, unknown>>;
  readonly token?: string;
  readonly asset?: string;
  readonly recipe?: string;
  readonly target?: string;
}

/**
 * A closed list: a new or misspelt code does not compile until it stands here.
 */
export type SkinDiagnosticCode =
  | 'SKIN_OBJECT_KEY_REJECTED'
  | 'SKIN_TOKEN_NAMESPACE_FORBIDDEN'
  | 'SKIN_SCHEMA_INVALID'
  | 'SKIN_MANAGEMENT_METADATA_FORBIDDEN'
  | 'SKIN_SCHEMA_VERSION_UNSUPPORTED'
  | 'SKIN_API_VERSION_UNSUPPORTED'
  | 'SKIN_TARGET_CONTRACT_VERSION_UNSUPPORTED'
  | 'SKIN_UNKNOWN_TOP_LEVEL_FIELD'
  | 'SKIN_UNKNOWN_EXTENSION'
  | 'SKIN_TOKEN_NAME_INVALID'
  | 'SKIN_TOKEN_VALUE_REJECTED'
  | 'SKIN_TOKEN_CSS_VARIABLE_INVALID'
  | 'SKIN_TOKEN_CSS_VARIABLE_COLLISION'
  | 'SKIN_DEFAULT_TOKEN_NAMESPACE_INVALID'
  | 'SKIN_DEFAULT_TOKEN_REFERENCE_FORBIDDEN'
  | 'SKIN_DEFAULT_TOKEN_MISSING'
  | 'SKIN_DEFAULT_TARGET_MISSING'
  | 'SKIN_DEFAULT_TARGET_EXTRA'
  | 'SKIN_RECIPE_NAME_INVALID'
  | 'SKIN_TOKEN_MISSING'
  | 'SKIN_TOKEN_CYCLE'
  | 'SKIN_RECIPE_MISSING'
  | 'SKIN_RECIPE_CYCLE'
  | 'SKIN_STATE_REJECTED'
  | 'SKIN_STYLE_PROPERTY_REJECTED'
  | 'SKIN_STYLE_VALUE_REJECTED'
  | 'SKIN_TARGET_RECIPE_FALLBACK'
  | 'SKIN_TARGET_UNKNOWN'
  | 'SKIN_DEFINITION_UNSAFE'
  | 'SKIN_COMPILE_FAILED'
  | 'SKIN_ASSET_RESOLVER_FAILED'
  | 'SKIN_ASSET_UNRESOLVED'
  | 'SKIN_BUILTIN_ASSET_NOT_FOUND'
  | 'SKIN_ASSET_SOURCE_REJECTED'
  | 'SKIN_FONT_LOAD_UNAVAILABLE'
  | 'SKIN_FONT_FAMILY_INVALID'
  | 'SKIN_FONT_LOAD_FAILED';

/** Errors make a skin invalid; warnings name what is dropped or ignored. */
export class SkinFindings {
  /**
   * Readonly fixes the array, not its contents: both lists grow with each report, in the order of
   * the calls.
   */
  readonly errors: SkinDiagnostic[] = [];
  readonly warnings: SkinDiagnostic[] = [];

  error(code: SkinDiagnosticCode, path: string, details: Omit<SkinDiagnostic, 'code' | 'path'> = {}): void {
    // The type of the details leaves out code and path, as the spread comes last and would
    // overwrite them.
    this.errors.push({ code, path, ...details });
  }

  warn(code: SkinDiagnosticCode, path: string, details: Omit<SkinDiagnostic, 'code' | 'path'> = {}): void {
    this.warnings.push({ code, path, ...details });
  }

  /**
   * Worked out at each reading, so it speaks only for the checks run so far. Warnings do not
   * count.
   */
  get failed(): boolean {
    return this.errors.length > 0;
  }
}
