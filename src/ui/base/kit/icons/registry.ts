export * from './icons.ts'
/** For `iconRegistry.Search`. Never look one up by a name at run time: that would bring all of them along. */
export * as iconRegistry from './icons.ts'
