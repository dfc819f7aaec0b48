/*
 * Holds the schemas of two tools with which the model questions the user, as plain data without a
 * `run`. Small helpers set the bounds of strings and lists and seal the objects, so nested parts
 * are as strict as the outermost.
 */
import type { ClientTool } from '../store/threads.ts'

const text = (description: string, maxLength: number) => ({ type: 'string', description, minLength: 1, maxLength })
/**
 * Ten bounds questions and options alike. The first tool's description also says "up to ten", so
 * the two must change together.
 */
const list = (items: object, minItems: number) => ({ type: 'array', items, minItems, maxItems: 10 })

/** The client refuses any member that it doesn't know. */
function closed(properties: Record<string, object>, required: string[]) {
  return { type: 'object', properties, required, additionalProperties: false }
}

const title = text('The question, in the language of the user.', 2000)
const secret = { type: 'boolean', description: 'True when the answer is sensitive and must not be shown again.' }

/**
 * The description asks for unique ids because a JSON schema can compare whole list items, but not
 * one member of each.
 */
const option = closed({ id: text('Unique in the question.', 100), label: text('What the user sees.', 2000) }, [
  'id',
  'label',
])

/**
 * `secret` may be left out. At least two options are needed here, while the second tool takes a
 * single one or none.
 */
const question = closed(
  {
    id: text('Unique in the call.', 100),
    title,
    options: list(option, 2),
    recommendedOptionId: text('The id of the option that you recommend.', 100),
    secret,
  },
  ['id', 'title', 'options', 'recommendedOptionId'],
)

const purpose = {
  type: 'string',
  enum: ['decision', 'information', 'human_action'],
  description: 'A choice to make, a fact that you lack, or something that only a person can do.',
}

/** The client checks and answers these as it does its own tools, though it never registers them. */
export const questionTools: ClientTool[] = [
  {
    type: 'function',
    name: 'request_user_input',
    description:
      'Asks the user up to ten related questions and waits for the answers. The user picks an option or writes freely.',
    inputSchema: closed({ purpose, questions: list(question, 1) }, ['purpose', 'questions']),
  },
  {
    type: 'function',
    name: 'request_user_input_async',
    description:
      'Asks the user short clarifying questions, with or without options; the first option is the one you recommend. The answers come as the result.',
    inputSchema: closed(
      { questions: list(closed({ title, options: list(text('What the user sees.', 2000), 1), secret }, ['title']), 1) },
      ['questions'],
    ),
  },
]
