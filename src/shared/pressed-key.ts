/**
 * The letter or digit that a key stands for in a shortcut. Letters go by what the layout prints, as they do in every
 * text field; where it has no Latin letters, and for digits, which a French keyboard prints only with Shift, the key's
 * place counts.
 */
export function letterOrDigit({ key, code }: { key: string; code: string }): string | undefined {
  if (/^[a-z]$/i.test(key)) return key.toLowerCase();
  const place = /^(?:Key([A-Z])|(?:Digit|Numpad)(\d))$/.exec(code);
  return place ? (place[1] ?? place[2])!.toLowerCase() : undefined;
}
