const systemSetting = /\(prefers-reduced-motion:\s*(reduce|no-preference)\)/g

const original = new WeakMap<CSSMediaRule, string>()

/** Makes the styles behave as if the system asked for reduced motion, or puts its own answer back. */
export function forceReducedMotion(reduced: boolean) {
  const visit = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSMediaRule) {
        const text = original.get(rule) ?? rule.media.mediaText
        original.set(rule, text)
        rule.media.mediaText = reduced
          ? text.replace(systemSetting, (_, answer) => (answer === 'reduce' ? '(min-width: 0)' : '(max-width: 0)'))
          : text
      }
      if ('cssRules' in rule) visit((rule as CSSGroupingRule).cssRules)
    }
  }
  for (const sheet of document.styleSheets) visit(sheet.cssRules)
}
