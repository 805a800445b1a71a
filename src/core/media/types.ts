export interface Position {
  lat: number;
  lon: number;
  label: string;
  precision: number | null;
}
/** A live share of a position: runs until `until` unless stopped before. */
export interface Live {
  id: string;
  until: number;
  actif: boolean;
  maj: number;
}
