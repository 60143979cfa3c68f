// Stands in for every hosted service: what the program fetches comes to a small server of the test.
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { text } from 'node:stream/consumers'
import type { AddressInfo } from 'node:net'

export interface Network {
  /** For the program's start. */
  env: Record<string, string>
  /** Every address asked, in order. */
  asked: string[]
  stop(): void
}

/** A text or bytes, a number as the status alone, or where to ask instead; nothing is silence. */
type Answer = string | Uint8Array | number | { location: string } | undefined

export async function standInForNetwork(
  answer: (url: URL, body: string, headers: IncomingHttpHeaders) => Answer | Promise<Answer>,
): Promise<Network> {
  const asked: string[] = []
  const server = createServer(async (request, response) => {
    const url = decodeURIComponent(request.url!.slice(1))
    asked.push(url)
    const reply = await answer(new URL(url), await text(request), request.headers)
    if (typeof reply === 'number') response.writeHead(reply).end()
    else if (typeof reply === 'string' || reply instanceof Uint8Array) response.end(reply)
    else if (reply) response.writeHead(302, reply).end()
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const standIn = new URL('fetchStandIn.ts', import.meta.url)
  return {
    env: {
      NODE_OPTIONS: `--import=${standIn.href}`,
      QUIREWORKS_TEST_NETWORK: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    },
    asked,
    stop() {
      server.close()
      server.closeAllConnections()
    },
  }
}
