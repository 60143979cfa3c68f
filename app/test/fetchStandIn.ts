// Loaded before the program: passes whatever its main process and threads fetch to the server of network.ts.
const reach = globalThis.fetch

globalThis.fetch = (input, init) => {
  const { url } = new Request(input, init)
  return reach(`${process.env.QUIREWORKS_TEST_NETWORK}/${encodeURIComponent(url)}`, init)
}
