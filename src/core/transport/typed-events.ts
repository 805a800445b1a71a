type Listener<Detail> = (event: CustomEvent<Detail>) => unknown;

/** An event target whose events stand in one interface, from event name to detail. */
export class TypedEvents<Events extends object> extends EventTarget {
  override addEventListener<K extends keyof Events & string>(
    type: K,
    listener: Listener<Events[K]>,
    options?: AddEventListenerOptions | boolean,
  ): void;
  override addEventListener(
    type: string,
    listener: EventListenerOrEventListenerObject | null,
    options?: AddEventListenerOptions | boolean,
  ): void;
  override addEventListener(type: string, listener: any, options?: AddEventListenerOptions | boolean): void {
    super.addEventListener(type, listener, options);
  }

  override removeEventListener<K extends keyof Events & string>(
    type: K,
    listener: Listener<Events[K]>,
    options?: EventListenerOptions | boolean,
  ): void;
  override removeEventListener(
    type: string,
    listener: EventListenerOrEventListenerObject | null,
    options?: EventListenerOptions | boolean,
  ): void;
  override removeEventListener(type: string, listener: any, options?: EventListenerOptions | boolean): void {
    super.removeEventListener(type, listener, options);
  }

  /** Raises an event; every listener runs before this returns. */
  _announce<K extends keyof Events & string>(
    type: K,
    ...detail: undefined extends Events[K] ? [detail?: Events[K]] : [detail: Events[K]]
  ): void {
    this.dispatchEvent(new CustomEvent(type, { detail: detail[0] }));
  }
}
