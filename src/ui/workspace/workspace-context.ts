export * from '#ui/state/workspace-context.ts'
