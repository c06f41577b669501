// A package's types can bring in Node's globals unasked. The type check of the interface then fails here.

// @ts-expect-error
export type Absent = typeof process;
