// A package's types can bring in the browser's globals unasked. The type check of the back end then fails here.

// @ts-expect-error
export type Absent = typeof document;
