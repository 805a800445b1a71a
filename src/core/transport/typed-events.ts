/** Event targets whose events are checked by the compiler. */
interface Listen<Events> {
  <K extends keyof Events & string>(
    type: K,
    listener: (event: CustomEvent<Events[K]>) => unknown,
    options?: AddEventListenerOptions | boolean,
  ): void;
  (type: string, listener: EventListenerOrEventListenerObject | null, options?: AddEventListenerOptions | boolean): void;
}

/** An event target whose events stand in one interface, from event name to detail. */
export class TypedEvents<Events extends object> extends EventTarget {
  declare addEventListener: Listen<Events>;
  declare removeEventListener: Listen<Events>;

  /** Raises an event; every listener runs before this returns. */
  _announce<K extends keyof Events & string>(
    type: K,
    ...detail: undefined extends Events[K] ? [detail?: Events[K]] : [detail: Events[K]]
  ): void {
    this.dispatchEvent(new CustomEvent(type, { detail: detail[0] }));
  }
}
