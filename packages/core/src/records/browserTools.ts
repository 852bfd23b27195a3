/**
 * The tools that the application offers for the browser beside a conversation, as a model reads them. The Engine knows them
 * without asking, so a conversation's list of tools stays the same while the application is busy.
 */
import { CONNECTOR_CATALOG } from './connectorCatalog.ts'

/**
 * One string property in JSON Schema, as a plain object. Unlike `text` in fields.ts it checks
 * nothing and sets no length, so the description is all that tells a model what belongs in the
 * property.
 */
const text = (description: string) => ({ type: 'string', description })

/**
 * With both defaults a tool takes an empty object, as `browser_screenshot` does.
 * `additionalProperties: false` makes a misspelt argument invalid under the schema instead of
 * being passed over. The compiler doesn't compare `required` with the keys of `properties`, so a
 * name must be changed in both places.
 */
const tool = (name: string, description: string, properties: Record<string, object> = {}, required: string[] = []) => ({
  name,
  description,
  inputSchema: { type: 'object', properties, required, additionalProperties: false },
})

/**
 * The schemas require only what a call can't do without. `browser_click` requires nothing and
 * `browser_type` only `text`, so a call that names no element still fits the schema, and whatever
 * carries it out must deal with that. The ids for `connect_connector` are taken from the catalog
 * once, when this module loads: at present stripe, sentry, context7 and exa. A provider for
 * `ask_for_api_key` is free text, so an unknown one passes the schema.
 */
export const BROWSER_TOOLS = [
  tool(
    'browser_open',
    'Open a URL in the Browser tab of the Ridavuz side panel, where the person is watching. Use this whenever they ask to see something in the side browser. http and https only, including localhost. If this fails, report it and ask before using another browser.',
    { url: text('The address to open') },
    ['url'],
  ),
  tool(
    'browser_read',
    'Read the page open in the side browser: address, title, visible text, links and controls; of a page that shows little, also its errors and what it could not load. Ordinary form-control values are omitted.',
    { selector: text('Optional CSS selector to read only part of the page') },
  ),
  tool('browser_screenshot', 'Take a picture of the page open in the side browser.'),
  tool('browser_click', 'Click something on the page in the side browser, by CSS selector or by its visible text.', {
    selector: text('CSS selector'),
    text: text('Visible text of a link or button'),
  }),
  tool(
    'browser_type',
    'Type into a field on the page in the side browser, found by CSS selector or by its label or placeholder. Replaces what the field holds.',
    {
      selector: text('CSS selector'),
      label: text("The field's label or placeholder"),
      text: text('What to type'),
      submit: { type: 'boolean', description: 'Press Enter afterwards' },
    },
    ['text'],
  ),
  tool(
    'ask_for_api_key',
    'Ask the person to connect a model provider, such as anthropic, openai or brellum. Ridavuz opens its own secure form; the key goes straight into secure storage and you never see it. Use this whenever a key is needed. Never ask for a key, password or token in the conversation, and tell the person not to paste one there. Waits until it is saved or the person does not finish. Unknown provider ids answer with the valid list.',
    { provider: text('Provider id') },
    ['provider'],
  ),
  tool(
    'connect_connector',
    "Connect a catalog service when the person asks. Ridavuz opens its Connectors page and handles any sign-in in the person's browser. Waits for a verified connection. Never ask for a token or password in the conversation.",
    { id: { type: 'string', enum: CONNECTOR_CATALOG.map(({ id }) => id) } },
    ['id'],
  ),
  tool(
    'browser_history',
    'Go back or forward, or reload, in the side browser.',
    { action: { type: 'string', enum: ['back', 'forward', 'reload'] } },
    ['action'],
  ),
]
