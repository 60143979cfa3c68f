// Loaded before the program, this plays the assistant's service: what the program asks of it goes to the test's own server,
// which reads in the path where it was meant to go.

const { fetch } = globalThis
globalThis.fetch = (address, init) => fetch(`${process.env.TEST_MODEL}/${encodeURIComponent(address as string)}`, init)
