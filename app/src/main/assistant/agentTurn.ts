// One turn of the conversation with the assistant: its model is asked, and the tools that it calls are run, until it
// answers without calling one. A tool that changes the library runs only after the user has approved that very call.

import type { AgentTurnResult } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import { AGENT_SYSTEM_PROMPT, AGENT_TOOLS, checkInput, MUTATING, type ToolInput } from './agentTools.ts'

interface ContentBlock {
  type: string
  [member: string]: unknown
}

interface ToolCall extends ContentBlock {
  type: 'tool_use'
  id: string
  name: string
  input: unknown
}

/** What the model said is kept as it came, every block in its place: the service wants it back like that. */
export interface AgentMessage {
  role: 'user' | 'assistant'
  content: string | ContentBlock[]
}

export interface ModelRequest {
  model: string
  max_tokens: number
  system: string
  tools: { name: string; description: string; input_schema: object }[]
  messages: AgentMessage[]
}

export interface ModelAnswer {
  type?: string
  error?: { message?: string }
  content?: ContentBlock[]
  stop_reason?: string
}

export interface AgentTurnDeps {
  model: string
  callModel: (request: ModelRequest) => Promise<ModelAnswer>
  executeTool: (name: string, input: unknown) => string
  /** Fails when the user can't be asked; the model reads why. */
  approve: (name: string, input: ToolInput) => Promise<boolean>
}

const MAX_ROUNDS = 12
const MAX_TOKENS = 2048
const CUT_OFF = 'This call was cut off at the token limit and did not run.'

const tools = AGENT_TOOLS.map(({ name, description, input_schema }) => ({ name, description, input_schema }))

const isToolCall = (block: ContentBlock): block is ToolCall => block.type === 'tool_use'

/** What the blocks say in words. */
export const textOf = (content: ContentBlock[]): string =>
  content
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : []))
    .join('\n')
    .trim()

/** Without blank texts, and messages that hold nothing else: the service would refuse all that come with them. */
const sendable = (conversation: AgentMessage[]): AgentMessage[] =>
  conversation
    .map(({ role, content }) => ({
      role,
      content: typeof content === 'string' ? content.trim() : content.filter(block => !isBlank(block)),
    }))
    .filter(({ content }) => content.length)

const isBlank = (block: ContentBlock): boolean => block.type === 'text' && !textOf([block])

/** Continues the conversation, which it is given with the user's message at its end. It never fails. */
export async function runAgentTurn(conversation: AgentMessage[], deps: AgentTurnDeps): Promise<AgentTurnResult> {
  const { model, callModel, executeTool, approve } = deps
  const toolLog: string[] = []
  let mutated = false

  async function run({ name, input }: ToolCall): Promise<string> {
    if (!MUTATING.has(name)) {
      toolLog.push(`• ${name}`)
      return executeTool(name, input)
    }
    try {
      checkInput(name, input)
      if (!(await approve(name, input))) {
        toolLog.push(`✗ ${name} (declined)`)
        return 'The user declined this change.'
      }
    } catch (failure) {
      toolLog.push(`✗ ${name}`)
      return messageOf(failure)
    }
    mutated = true
    toolLog.push(`✓ ${name}`)
    return executeTool(name, input)
  }

  for (let round = 0; round < MAX_ROUNDS; round++) {
    const answer = await callModel({
      model,
      max_tokens: MAX_TOKENS,
      system: AGENT_SYSTEM_PROMPT,
      tools,
      messages: sendable(conversation),
    })
    if (answer.type === 'error' || answer.error)
      return { reply: '', toolLog, mutated, error: answer.error?.message || 'Model error' }

    const content = answer.content ?? []
    conversation.push({ role: 'assistant', content })
    const calls = content.filter(isToolCall)
    const isCutOff = answer.stop_reason === 'max_tokens'
    if (!calls.length) return { reply: textOf(content) + (isCutOff ? ' …' : ''), toolLog, mutated }

    // What is left of the last call's input may mean something else: the whole library in place of some entries.
    const cutOff = isCutOff ? content.at(-1) : undefined
    const results: ContentBlock[] = []
    for (const call of calls)
      results.push({ type: 'tool_result', tool_use_id: call.id, content: call === cutOff ? CUT_OFF : await run(call) })
    conversation.push({ role: 'user', content: results })
  }
  return { reply: 'Stopped after the maximum number of tool rounds.', toolLog, mutated, error: 'max_rounds' }
}
