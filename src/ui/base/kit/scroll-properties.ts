// The library registers its properties when the first scroll area appears, and the browser then computes every style of
// the page anew. The style sheet has them already.
Object.assign(CSS, { registerProperty: () => undefined })
