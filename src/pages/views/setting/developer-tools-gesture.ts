/** Five clicks on the card within five seconds, then two on the footer within two, open the developer tools. */
export function createDeveloperToolsGesture(openDeveloperTools: () => void) {
  let cardClicks: number[] = [];
  let footerClicks = 0;
  let armedUntil = -Infinity;

  return {
    pressCard(): void {
      const now = performance.now();
      cardClicks = [...cardClicks.filter((time) => now - time <= 5000), now];
      if (cardClicks.length < 5) return;
      cardClicks = [];
      footerClicks = 0;
      armedUntil = now + 2000;
    },
    pressFooter(): void {
      if (performance.now() > armedUntil || ++footerClicks < 2) return;
      armedUntil = -Infinity;
      openDeveloperTools();
    },
  };
}
