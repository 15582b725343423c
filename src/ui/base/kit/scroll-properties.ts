// The library does this when the first scroll area appears, and the browser then computes every style of the page anew.
// Before the first frame it costs nothing.
for (const edge of ['x-start', 'x-end', 'y-start', 'y-end']) {
  const name = `--scroll-area-overflow-${edge}`
  try {
    CSS.registerProperty({ name, syntax: '<length>', inherits: false, initialValue: '0px' })
  } catch {
    // The page knows it already: this file was loaded anew while somebody worked on it.
  }
}
