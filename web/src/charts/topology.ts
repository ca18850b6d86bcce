// What we use of a file in the form "TopoJSON".
export interface Topology {
  arcs: [number, number][][];
  transform: { scale: [number, number]; translate: [number, number] };
  objects: { countries: { geometries: { id?: string; type: string; arcs: unknown }[] } };
}
