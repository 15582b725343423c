/**
 * Tells a program beside the application of the proxy that the application has found. It has a name of its own, since what
 * these programs start for the person finds its own way.
 */
export const proxyVariable = 'QUILLMAR_PROXY'
