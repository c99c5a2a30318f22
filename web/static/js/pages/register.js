// A new account. Registering does not sign in.

function renderRegister() {
    showAccountPage(
        html`
            <h2 class="page-title">${t("Create Account")}</h2>
            <form id="registerForm" data-action="register" novalidate>
                ${textField({ id: "regNickname", label: t("Nickname"), attributes: html`maxlength="30" autocomplete="nickname" data-autofocus` })}
                ${textField({
                    id: "regEmail",
                    label: t("Email"),
                    value: accountErrand.email,
                    attributes: html`type="email" autocomplete="username"`,
                    placeholder: "name@example.com",
                })}
                ${passwordField({
                    id: "regPassword",
                    label: t("Password"),
                    placeholder: t(PASSWORD_HINT),
                    below: html`
                        <div class="strength"><span id="strengthBar"></span></div>
                        <p class="form-help">${t(PASSWORD_HINT)} <span id="strengthLabel"></span></p>`,
                })}
                ${passwordField({ id: "regPasswordConfirm", label: t("Confirm Password"), placeholder: t("Please re-enter your password") })}
                ${textField({
                    id: "regCode",
                    label: t("Verification Code"),
                    attributes: html`maxlength="6" autocomplete="one-time-code"`,
                    placeholder: t("Please enter the verification code sent to your email"),
                    beside: html`<button type="button" class="btn btn-secondary" id="sendCodeBtn" data-action="sendCode">
                        ${t("Send code")}</button>`,
                    below: html`<p class="form-help" id="codeHint" role="status"></p>`,
                })}
                <button type="submit" class="btn btn-primary btn-lg" id="regBtn">${t("Register")}</button>
            </form>
            <p>${t("Already have an account?")} <a class="link" href="#/login">${t("Login")}</a></p>`,
        { register: handleRegister, sendCode: handleSendCode },
        renderRegister,
    );
    document.getElementById("regPassword").addEventListener("input", updatePasswordStrength);
}

const STRENGTHS = ["", "weak", "medium", "strong"];
const STRENGTH_LABELS = ["", "Weak", "Medium", "Strong"];

function passwordStrength(password) {
    const hasAll = [/[a-z]/, /[A-Z]/, /\d/, /[^A-Za-z0-9]/].every((kind) => kind.test(password));
    return (
        Number(password.length >= 8) +
        Number(password.length >= 10 && /\d/.test(password)) +
        Number(password.length >= 12 && hasAll)
    );
}

function updatePasswordStrength() {
    const strength = passwordStrength(document.getElementById("regPassword").value);
    document.getElementById("strengthBar").className = STRENGTHS[strength] && `strength-${STRENGTHS[strength]}`;
    document.getElementById("strengthLabel").textContent = t(STRENGTH_LABELS[strength]);
}

async function handleRegister() {
    const value = (id) => document.getElementById(id).value;
    const isComplete = showFieldProblems({
        regEmail: emailProblem("regEmail"),
        regPassword: passwordProblemOf(value("regPassword"), "Please enter your password"),
        regPasswordConfirm: repetitionProblem(value("regPassword"), value("regPasswordConfirm"), "Please confirm password"),
        regCode: value("regCode").trim() ? null : "Please enter verification code",
    });
    if (!isComplete) return;
    const button = document.getElementById("regBtn");
    const endWork = startWork(button, "Registering...");
    const email = value("regEmail").trim();
    try {
        await api.post("/auth/register", {
            email,
            password: value("regPassword"),
            code: value("regCode").trim(),
            nickname: value("regNickname").trim(),
        });
        toast(t("Registration successful! Please login"));
        if (button.isConnected) {
            accountErrand.email = email;
            router.navigate("/login");
        }
    } catch (error) {
        showRegistrationFailure(error);
    }
    endWork();
}

function showRegistrationFailure(error) {
    const text = refusalWords(error);
    if (error.error_code === "ERR_EMAIL_ALREADY_REGISTERED") {
        showFieldError("regEmail", displayError(error));
    } else if (/expired|not found.*code|code.*not found/i.test(text)) {
        showFieldError("regCode", t("Verification code expired, please resend (valid for 5 minutes)"));
    } else if (/incorrect|invalid/i.test(text) && !/email|password/i.test(text)) {
        showFieldError("regCode", t("Incorrect verification code"));
    } else {
        showErrorModal(t("Registration failed"), displayError(error));
    }
}

async function handleSendCode(button) {
    if (!showFieldProblems({ regEmail: emailProblem("regEmail") })) return;
    const endCountdown = startCountdown(button);
    const hint = document.getElementById("codeHint");
    hint.textContent = "";
    try {
        await api.post("/auth/request-verification-code", { email: document.getElementById("regEmail").value.trim() });
        showFieldError("regCode");
        hint.textContent = t("Verification code sent, valid for 5 minutes");
    } catch (error) {
        endCountdown();
        const reason = isTooFrequent(error) ? t("Too many requests, please try again later") : displayError(error);
        showErrorModal(t("Failed to send"), reason);
    }
}
