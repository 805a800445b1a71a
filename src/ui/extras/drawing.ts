import {
  ajouterTrait,
  type Point,
  retirerDernierTrait,
  TABLEAU_POINTS_MAX,
  TABLEAU_TRAITS_MAX,
  type Trait,
  toileVide,
} from '../../core/extras/tableau.ts';
import { clearSheet, copySheet, drawStroke, newSheet, type Sheet } from './board-image.ts';

/**
 * A drawing that is being made. Its finished strokes are one picture, however many there are, and a frame adds to the stroke under
 * the finger what is new of it, however long it is.
 */
export class Drawing {
  readonly #shown = newSheet();
  readonly #finished = newSheet();
  /** What lies below all strokes that can be undone. */
  #ground = newSheet();
  #isPlain = true;
  #history: Trait[] = [];
  /** The last of the history, while it grows. */
  #current: Trait | null = null;
  /** How many of its points are on view. */
  #shownPoints = 0;
  #frame = 0;

  get canvas(): HTMLCanvasElement {
    return this.#shown.canvas;
  }

  get isEmpty(): boolean {
    return toileVide(this.#history);
  }

  /** Whether nothing but white lies below the strokes. */
  get isPlain(): boolean {
    return this.#isPlain;
  }

  /** Begins a stroke. */
  begin(trait: Trait): void {
    if (this.#history.length === TABLEAU_TRAITS_MAX) {
      // The oldest can no longer be undone, but it stays on the picture
      drawStroke(this.#history[0]!, this.#ground);
      this.#isPlain = false;
    }
    this.#history = ajouterTrait(this.#history, trait);
    this.#current = this.#history.at(-1)!;
    this.redessiner();
  }

  /** Leads the stroke on, until it has all the points that one may have. */
  extend(to: readonly Point[]): void {
    const { points } = this.#current!;
    const { length } = points;
    for (const point of to) {
      const last = points.at(-1)!;
      if (points.length < TABLEAU_POINTS_MAX && (point.x !== last.x || point.y !== last.y)) points.push(point);
    }
    if (points.length > length) this.#frame ||= requestAnimationFrame(() => this.#prolonger());
  }

  end(): void {
    drawStroke(this.#current!, this.#finished);
    this.#current = null;
    this.redessiner();
  }

  undo(): void {
    this.#history = retirerDernierTrait(this.#history);
    this.#repeindre();
  }

  /** Makes the page white again. */
  clear(): void {
    this.#history = [];
    clearSheet(this.#ground);
    this.#isPlain = true;
    this.#repeindre();
  }

  /** Puts a photo below the strokes. */
  putBelow(photo: Sheet): void {
    this.#ground = photo;
    this.#isPlain = false;
    this.#repeindre();
  }

  redessiner(): void {
    cancelAnimationFrame(this.#frame);
    copySheet(this.#finished, this.#shown);
    this.#shownPoints = 0;
    this.#prolonger();
  }

  /** Draws what is new of the growing stroke, from the last point on view. */
  #prolonger(): void {
    this.#frame = 0;
    if (!this.#current) return;
    const { points } = this.#current;
    drawStroke({ ...this.#current, points: points.slice(Math.max(0, this.#shownPoints - 1)) }, this.#shown);
    this.#shownPoints = points.length;
  }

  /** Draws every finished stroke anew: one has gone, or the ground is another. */
  #repeindre(): void {
    copySheet(this.#ground, this.#finished);
    for (const trait of this.#history) if (trait !== this.#current) drawStroke(trait, this.#finished);
    this.redessiner();
  }
}
