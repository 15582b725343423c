const idCharacters = '[A-Za-z0-9_-]'

export const organizationIdPattern = new RegExp(`^org_${idCharacters}{1,160}$`)
export const agentIdPattern = new RegExp(`^agent_${idCharacters}{1,160}$`)
/** An id that stands alone as one segment of a service path. */
export const pathSegmentIdPattern = new RegExp(`^${idCharacters}{1,200}$`)
export const requestIdPattern = new RegExp(`^${idCharacters}{1,100}$`)
