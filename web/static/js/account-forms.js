// What the forms about accounts share: fields with their error lines, the password rule, the wait between two codes.

function passwordField({ id, attributes = html`autocomplete="new-password"`, ...options }) {
    return textField({
        id,
        attributes: html`type="password" ${attributes}`,
        beside: html`
            <button type="button" class="btn btn-ghost btn-square-md" data-action="reveal"
                aria-label="${t("Show password")}" title="${t("Show password")}">${ICONS.eye}</button>`,
        ...options,
    });
}

function revealPassword(button) {
    const input = button.previousElementSibling;
    const isHidden = input.type === "password";
    input.type = isHidden ? "text" : "password";
    fill(button, isHidden ? ICONS.eyeOff : ICONS.eye);
}

function emailProblem(id) {
    const field = document.getElementById(id);
    if (!field.value.trim()) return "Please enter email";
    return field.validity.typeMismatch ? "Please enter a valid email address" : null;
}

const PASSWORD_HINT = "At least 8 chars, with upper, lower & digits";
const WEAK_PASSWORD = "Password must be at least 8 characters with upper, lower case and digits";

function isWeakPassword(password) {
    return password.length < 8 || !/[a-z]/.test(password) || !/[A-Z]/.test(password) || !/\d/.test(password);
}

function passwordProblemOf(password, missing) {
    if (!password) return missing;
    return isWeakPassword(password) ? WEAK_PASSWORD : null;
}

function repetitionProblem(password, repeated, missing) {
    if (!repeated) return missing;
    return repeated === password ? null : "The two passwords do not match";
}

// Shows what a button does while it is at work; answers the function that ends this.
function startWork(button, label) {
    const before = button.textContent;
    button.setAttribute("aria-busy", true);
    button.textContent = t(label);
    return () => {
        button.removeAttribute("aria-busy");
        button.textContent = before;
    };
}

// The service sends a new code once a minute. Answers a function that ends the wait early.
function startCountdown(button) {
    const before = button.textContent;
    let seconds = 60;
    const show = () => (button.textContent = `${seconds}s`);
    const stop = () => {
        clearInterval(timer);
        button.disabled = false;
        button.textContent = before;
    };
    button.disabled = true;
    const timer = setInterval(() => (--seconds > 0 ? show() : stop()), 1000);
    show();
    return stop;
}

// To find out which field a refusal is about.
function refusalWords(error) {
    return error.status ? `${error.error_code} ${error.service_words}` : errorText(error);
}

function isTooFrequent(error) {
    return /too many|rate limit|frequent/i.test(refusalWords(error));
}

// The brand at the left, the form at the right with the choice of language above it.
function accountPage(form) {
    return html`
        <main class="login-page-split">
            <section class="login-brand">
                <img src="images/lumastra-logo.png" width="88" height="88" alt="">
                <h1>Lumastra</h1>
                <p>${t("Video translation and dubbing tool")}</p>
            </section>
            <section class="login-panel">
                <select class="form-input login-language" data-action="language" aria-label="${t("Language")}">${optionList(Object.entries(LANGUAGES), I18N.getLang())}</select>
                <div class="login-card">${form}</div>
            </section>
        </main>`;
}

// `draw` draws the same page again.
function showAccountPage(form, actions, draw) {
    const { root } = showPage(accountPage(form), {
        actions: { reveal: revealPassword, language: ({ value }) => I18N.setLang(value), ...actions },
        onLanguage: () => {
            const fields = readFields(root.querySelector("form"));
            draw();
            writeFields(document.querySelector("#auth-container form"), fields);
            document.querySelector(".login-language").focus();
        },
    });
}
