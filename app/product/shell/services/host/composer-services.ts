import { type InjectionKey, inject, provide, type Ref } from "vue";

/** What a composer does for the components around it. */
export type ComposerServices = {
  /** It takes a text now. */
  ready: Readonly<Ref<boolean>>;
  /** Writes a text for the person to send; false when the composer kept what it has. */
  fill(text: string): boolean;
};

const composerServicesKey: InjectionKey<ComposerServices> = Symbol("tarn.composer-services");

/** Gives the components beneath the caller the services of the one composer there. */
export function provideComposerServices(services: ComposerServices): void {
  provide(composerServicesKey, services);
}

/** Null outside of a composer. */
export const useComposerServices = (): ComposerServices | null => inject(composerServicesKey, null);
