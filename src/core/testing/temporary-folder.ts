export { makeTemporaryFolder } from '#machine/testing/temporary-folder.ts'
