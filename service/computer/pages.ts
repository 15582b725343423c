/** What the browser of the computer opens first. It has something to click, to type into and to scroll. */
export const homePage = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Sandhavn Port</title>
<style>
  body { margin: 0; background: #f7f5f0; color: #22343b; font: 15px/1.5 system-ui, sans-serif }
  header { position: sticky; top: 0; display: flex; gap: 24px; padding: 14px 24px; background: #17414f; color: #b9d2d9 }
  header b { color: #fff }
  main { max-width: 640px; padding: 24px }
  h1 { margin: 0; font-size: 24px }
  table { width: 100%; margin: 16px 0; border-collapse: collapse }
  td, th { padding: 10px 0; border-bottom: 1px solid #d5d0c3; text-align: start }
  label { display: block; margin-top: 16px }
  input { width: 100%; box-sizing: border-box; padding: 8px 10px; border: 1px solid #b8b2a4; border-radius: 5px; font: inherit }
  button { margin-top: 16px; padding: 9px 20px; border: 0; border-radius: 5px; background: #17414f; color: #fff; font: inherit }
</style>
<header><b>Sandhavn Port</b> Berths</header>
<main>
  <h1>Berth 6</h1>
  <p>Free from 15 to 21 June.</p>
  <label>Vessel <input value="MS Sterna"></label>
  <label>Note for the harbour office <input name="note"></label>
  <button onclick="this.textContent = confirm('Request berth 6 for €5,240?') ? 'Requested' : 'Request berth'">Request berth</button>
  <h2>Timetable</h2>
  <table>${Array.from({ length: 40 }, (_, day) => `<tr><th>${day + 1} June<td>${String(6 + (day % 12)).padStart(2, '0')}:30<td>Berth ${1 + (day % 8)}`).join('')}</table>
</main>
</html>`
