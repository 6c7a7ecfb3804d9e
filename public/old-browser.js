// Tells the doctor that the browser is too old. Must use only syntax that old browsers can parse.
if (!window.structuredClone) {
  document.getElementById('app').innerHTML =
    '<p class="start-notice" role="alert">这个浏览器太旧，打不开本应用。请换用较新的浏览器，或者在地址栏切换到“极速模式”。</p>'
}
