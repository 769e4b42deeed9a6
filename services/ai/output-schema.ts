/**
 * Prepares the JSON schema of a structured response for the AI service, which supports only a part of JSON schema. If
 * the service would reject a schema, an error is thrown before anything is sent. Its message contains the path of the
 * problem.
 */

export type JsonSchema = Record<string, unknown>

/** The AI service doesn't know these keywords, so they are not sent. The response is still validated against them. */
const REMOVED_SCHEMA_KEYWORDS = toWordSet('$schema default maxLength minLength')
/**
 * These change what a schema accepts, so they cause an error instead of being dropped silently.
 */
const UNSUPPORTED_SCHEMA_KEYWORDS = toWordSet(
  'allOf dependentRequired dependentSchemas else if not patternProperties then',
)
/**
 * Any keyword outside this list is rejected, `oneOf` for example. The removed keywords needn't be
 * listed, because they are gone before this check.
 */
const ALLOWED_SCHEMA_KEYWORDS = toWordSet(
  '$defs $ref additionalProperties anyOf const description enum exclusiveMaximum exclusiveMinimum format items',
  'maximum maxItems minimum minItems multipleOf pattern properties required type',
)
const SUPPORTED_SCHEMA_TYPES = toWordSet('array boolean integer null number object string')

/**
 * The root counts as the first level, so ten nested objects pass and an eleventh fails.
 */
const MAX_OBJECT_DEPTH = 10
const MAX_OBJECT_PROPERTIES = 5000
const MAX_SCHEMA_STRING_LENGTH = 120_000
const MAX_ENUM_VALUES = 1000
/**
 * Above this number of values, a single enum must also keep its strings within the next limit.
 */
const LARGE_ENUM_THRESHOLD = 250
const MAX_LARGE_ENUM_STRING_LENGTH = 15_000

/** Totals of the whole schema, counted while it is validated. The AI service limits each of them. */
interface SchemaTotals {
  enumValues: number
  properties: number
  stringLength: number
}

/**
 * Returns a cleaned copy and leaves the given schema unchanged. Cleaning must come before
 * validation, which would otherwise reject keywords such as `minLength`.
 */
export function prepareStructuredOutputSchema(schema: unknown): JsonSchema {
  const prepared = sanitizeSchemaValue(schema, '$')
  if (!isObject(prepared)) throw new Error('Structured output schema root must be an object')
  // The comparison is strict, so a root type given as a list, such as `['object', 'null']`, is
  // rejected too.
  if (prepared.type !== 'object' || prepared.anyOf !== undefined) {
    throw new Error('Structured output schema root must be an object and must not use anyOf')
  }
  // The recursion adds to this one object. Each call needs a new one, or the counts of earlier
  // schemas would use up the limits.
  validateSchemaNode(prepared, '$', 0, { enumValues: 0, properties: 0, stringLength: 0 })
  return prepared
}

/**
 * Rebuilds arrays and objects recursively and returns other values as they are. The path grows on
 * the way down, as in `$.anyOf[1].items`, so that an error can name the place.
 */
function sanitizeSchemaValue(value: unknown, path: string): unknown {
  if (Array.isArray(value)) return value.map((item, index) => sanitizeSchemaValue(item, `${path}[${index}]`))
  if (!isObject(value)) return value
  const sanitized: JsonSchema = {}
  for (const [key, member] of Object.entries(value)) {
    if (REMOVED_SCHEMA_KEYWORDS.has(key)) continue
    if (UNSUPPORTED_SCHEMA_KEYWORDS.has(key)) throw unsupportedKeywordError(path, key)
    sanitized[key] = sanitizeSchemaValue(member, `${path}.${key}`)
  }
  return sanitized
}

/**
 * Checks the node itself, then descends into its children. `parentDepth` is the number of object
 * levels above the node.
 */
function validateSchemaNode(node: unknown, path: string, parentDepth: number, totals: SchemaTotals): void {
  if (!isObject(node)) throw new Error(`Structured output schema node must be an object at ${path}`)
  for (const key of Object.keys(node)) {
    if (!ALLOWED_SCHEMA_KEYWORDS.has(key)) throw unsupportedKeywordError(path, key)
  }
  // `flat` turns a single type or a list of types into a list. A node without a type passes with
  // an empty list, as one with only `$ref` or `anyOf` does.
  const types = node.type === undefined ? [] : [node.type].flat()
  if (!types.every((type) => SUPPORTED_SCHEMA_TYPES.has(type))) {
    throw new Error(`Structured output schema has unsupported type at ${path}.type`)
  }
  if (node.enum !== undefined) validateEnum(node.enum, path, totals)
  if (typeof node.const === 'string') addSchemaStringLength(node.const, totals)

  // Only objects add a level. In an object that holds an array of objects, the items are at level
  // 2, because the array passes its depth on unchanged.
  const depth = types.includes('object') ? parentDepth + 1 : parentDepth
  if (types.includes('object')) validateObjectSchema(node, path, depth, totals)
  // An array without `items` fails here, because undefined is not a schema node.
  if (types.includes('array')) validateSchemaNode(node.items, `${path}.items`, depth, totals)
  if (node.anyOf !== undefined) validateAnyOf(node.anyOf, `${path}.anyOf`, depth, totals)
  // Definitions are checked where they stand. A `$ref` is never followed, so a definition that
  // refers to itself causes no endless recursion.
  if (node.$defs !== undefined) validateDefinitions(node.$defs, `${path}.$defs`, depth, totals)
}

function validateAnyOf(branches: unknown, path: string, depth: number, totals: SchemaTotals): void {
  if (!Array.isArray(branches) || branches.length === 0) {
    throw new Error(`Structured output anyOf must be a non-empty array at ${path}`)
  }
  for (const [index, branch] of branches.entries()) validateSchemaNode(branch, `${path}[${index}]`, depth, totals)
}

function validateDefinitions(definitions: unknown, path: string, depth: number, totals: SchemaTotals): void {
  if (!isObject(definitions)) throw new Error(`Structured output $defs must be an object at ${path}`)
  for (const [name, definition] of Object.entries(definitions)) {
    // Definition names use up the same character limit as property names and string values.
    addSchemaStringLength(name, totals)
    validateSchemaNode(definition, `${path}.${name}`, depth, totals)
  }
}

function validateObjectSchema(node: JsonSchema, path: string, depth: number, totals: SchemaTotals): void {
  const { properties, required } = node
  if (depth > MAX_OBJECT_DEPTH) {
    throw new Error(`Structured output schema exceeds ${MAX_OBJECT_DEPTH} object levels at ${path}`)
  }
  // A missing `additionalProperties` is rejected as well, not only `true`.
  if (node.additionalProperties !== false) {
    throw new Error(`Structured output object must set additionalProperties to false at ${path}`)
  }
  if (!isObject(properties)) throw new Error(`Structured output object must define properties at ${path}`)
  if (!Array.isArray(required) || !required.every((name) => typeof name === 'string')) {
    throw new Error(`Structured output object must define required fields at ${path}`)
  }
  const names = Object.keys(properties)
  const requiredNames = new Set(required)
  // Both conditions are needed. For the properties a and b, the size check rejects a, b, c, and
  // the name check rejects a, c. A name listed twice does no harm, because the set holds it once.
  const areAllRequired = requiredNames.size === names.length && names.every((name) => requiredNames.has(name))
  if (!areAllRequired) {
    throw new Error(`Every structured output field must be required at ${path}`)
  }
  // Adding the count before descending makes a schema that is too large fail before its children
  // are visited.
  totals.properties += names.length
  if (totals.properties > MAX_OBJECT_PROPERTIES) {
    throw new Error(`Structured output schema exceeds ${MAX_OBJECT_PROPERTIES} object properties`)
  }
  for (const [name, property] of Object.entries(properties)) {
    addSchemaStringLength(name, totals)
    validateSchemaNode(property, `${path}.properties.${name}`, depth, totals)
  }
}

function validateEnum(values: unknown, path: string, totals: SchemaTotals): void {
  if (!Array.isArray(values)) throw new Error(`Structured output schema enum must be an array at ${path}.enum`)
  // Values of every type count here, and the total covers all enums of the schema. Only strings
  // count towards the lengths below.
  totals.enumValues += values.length
  if (totals.enumValues > MAX_ENUM_VALUES) {
    throw new Error(`Structured output schema exceeds ${MAX_ENUM_VALUES} enum values`)
  }
  const texts = values.filter((value) => typeof value === 'string')
  for (const text of texts) addSchemaStringLength(text, totals)
  // This limit applies to one enum by itself. 251 strings of 60 characters make 15,060 and fail,
  // while 250 longer ones are not checked here.
  if (values.length > LARGE_ENUM_THRESHOLD && texts.join('').length > MAX_LARGE_ENUM_STRING_LENGTH) {
    throw new Error(`Structured output schema enum at ${path}.enum exceeds ${MAX_LARGE_ENUM_STRING_LENGTH} characters`)
  }
}

/**
 * The error names no path, because the sum belongs to the whole schema and not to the node that
 * happened to exceed it.
 */
function addSchemaStringLength(text: string, totals: SchemaTotals): void {
  totals.stringLength += text.length
  if (totals.stringLength > MAX_SCHEMA_STRING_LENGTH) {
    throw new Error(`Structured output schema exceeds ${MAX_SCHEMA_STRING_LENGTH} characters of names and values`)
  }
}

const unsupportedKeywordError = (path: string, key: string) =>
  new Error(`Structured output schema uses unsupported keyword ${path}.${key}`)

/**
 * Words must be separated by exactly one space. This has to remain a function declaration, because
 * the constants above call it while the module loads. The element type is unknown so that `has`
 * accepts unchecked schema values.
 */
function toWordSet(...lines: string[]): Set<unknown> {
  return new Set(lines.flatMap((line) => line.split(' ')))
}

/**
 * Arrays and null also have the type "object" in JavaScript, so both are excluded explicitly.
 */
function isObject(value: unknown): value is JsonSchema {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
