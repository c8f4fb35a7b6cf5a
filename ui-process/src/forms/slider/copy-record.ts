/** A shallow copy of the same class. Unlike `clone`, it builds nothing anew, such as the thousands of hosts of a group. */
export const copyRecord = <Entity extends object>(record: Entity, fields?: object): Entity =>
  Object.assign(Object.create(Object.getPrototypeOf(record)), record, fields);
