import type { RuntimeFeature, RuntimeFeatureFactory, RuntimeRecord } from '../contract/ports.ts';

/** One kind of feature; what it knows of a session is found by the session's record. */
export class RuntimeFeatures<Feature extends RuntimeFeature> {
  readonly #features = new WeakMap<RuntimeRecord, Feature>();
  readonly follow: RuntimeFeatureFactory;

  constructor(create: (record: RuntimeRecord) => Feature) {
    this.follow = (record) => {
      const feature = create(record);
      this.#features.set(record, feature);
      return feature;
    };
  }

  of(record: RuntimeRecord): Feature {
    const feature = this.#features.get(record);
    if (!feature) throw new Error('runtime_feature_missing');
    return feature;
  }
}
