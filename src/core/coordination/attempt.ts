/** What `read` gives, or `otherwise` when a value cannot even be read: some records have getters that throw. */
export function attempt<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
