/** What a preview shows while its app does not answer. */
export const SANDBOX_ERROR_PAGE = `<!doctype html>
<html lang='en'>
<head>
<meta charset='utf-8'>
<meta name='viewport' content='width=device-width'>
<meta name='color-scheme' content='light dark'>
<title>The app does not answer</title>
</head>
<body style='margin: 20vh auto 0; max-width: 30rem; padding: 0 1.5rem; font: 1rem/1.6 system-ui, sans-serif'>
<h1 style='font-size: 1.25rem'>The app does not answer</h1>
<p>It may still be starting, it has stopped, or its sandbox sleeps. Open the thread’s Preview in Tarnwick to wake it.</p>
<p><a href=''>Try again</a></p>
</body>
</html>
`;
