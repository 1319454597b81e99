// Runs before the first paint, so that the window opens with the right title bar.
document.documentElement.dataset.platform = navigator.userAgent.includes("Windows")
  ? "win32"
  : navigator.userAgent.includes("Mac OS X")
    ? "darwin"
    : "other";
