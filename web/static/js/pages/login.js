// Signing in: the page, the same in place for pages that need an account, and the dialog for a forgotten password.

// Where whoever came for an account goes on afterwards, and the address typed so far.
const NO_ERRAND = { path: "/", hasForm: false, email: "" };
let accountErrand = { ...NO_ERRAND };

function comeBackAfterLogin(email = "") {
    accountErrand = { path: location.hash.slice(1), hasForm: Boolean(document.getElementById("newProjectForm")), email };
}

function leaveAccountPages() {
    window._pendingNewProject = accountErrand.hasForm; // which waits as it was left
    router.navigate(accountErrand.path);
    accountErrand = { ...NO_ERRAND };
}

function renderLogin() {
    host.invoke("report_login_page_view").catch(() => {});
    showAccountPage(
        html`
            <h2 class="page-title">${t("Welcome back")}</h2>
            <form id="loginForm" data-action="login" novalidate>
                ${textField({
                    id: "login-email",
                    label: t("Email"),
                    value: accountErrand.email,
                    errorId: "loginEmailError",
                    attributes: html`type="email" autocomplete="username" data-autofocus`,
                    placeholder: "name@example.com",
                })}
                ${passwordField({
                    id: "login-password",
                    label: t("Password"),
                    errorId: "loginError",
                    attributes: html`autocomplete="current-password"`,
                    placeholder: t("Enter your password"),
                })}
                <button type="submit" class="btn btn-primary btn-lg" id="loginBtn">${t("Login")}</button>
            </form>
            ${otherWaysIn()}
            <p>${t("No account?")} <a class="link" href="#/register">${t("Register")}</a></p>
            <p><button type="button" class="link" data-action="leave">← ${t("Continue without an account")}</button></p>`,
        {
            login: handleLogin,
            forgot: openForgotPasswordModal,
            oauth: async (button) => {
                hideLoginError();
                // The browser may have taken minutes: whoever has gone elsewhere meanwhile stays there.
                if ((await signInWithBrowser(button, "login-password")) && button.isConnected) leaveAccountPages();
            },
            leave: leaveAccountPages,
        },
        renderLogin,
    );
}

// On the page and in the dialog.
function otherWaysIn() {
    const providerButton = (provider, label, attributes) => html`
        <button type="button" class="btn btn-outline btn-lg" id="oauth-${provider}" data-action="oauth"
            data-provider="${provider}" ${attributes}>${label}</button>`;
    return html`
        <p class="login-or">${t("or")}</p>
        ${providerButton("google", t("Continue with Google"))}
        ${providerButton("facebook", t("Continue with Facebook"), "hidden")}
        <p class="login-forgot"><button type="button" class="link" data-action="forgot">${t("Forgot Password?")}</button></p>`;
}

function hideLoginError() {
    showFieldError("login-email");
    showFieldError("login-password");
}

// The first problem of the two fields shows alone.
function hasCredentials(emailId, passwordId) {
    showFieldError(passwordId);
    const isTyped = document.getElementById(passwordId).value;
    return (
        showFieldProblems({ [emailId]: emailProblem(emailId) }) &&
        showFieldProblems({ [passwordId]: isTyped ? null : "Please enter your password" })
    );
}

async function handleLogin() {
    if (!hasCredentials("login-email", "login-password")) return;
    const button = document.getElementById("loginBtn");
    const endWork = startWork(button, "Logging in...");
    try {
        await signIn("login-email", "login-password");
        if (button.isConnected) leaveAccountPages();
    } catch (error) {
        if (translatedError(error) || !/password|account|not found|incorrect/i.test(refusalWords(error))) {
            showErrorModal(t("Login failed"), displayError(error));
        } else {
            showFieldError("login-password", displayError(error));
        }
    }
    endWork();
}

async function signIn(emailId, passwordId) {
    const email = document.getElementById(emailId).value.trim();
    const answer = await api.post("/auth/login", { email, password: document.getElementById(passwordId).value });
    if (!hasToken(answer)) throw new Error(t("Login failed"));
    if (answer.warning) toast(answer.warning, "info");
    if (answer.email_verified === false) {
        toast(t("Your email is not verified. Some features may be limited."), "warning");
    }
    welcomeUser(answer.token, { email, ...answer.user });
}

function hasToken(answer) {
    return typeof answer?.token === "string" && answer.token !== "";
}

// The native side has kept the token already. Name and picture follow when the service has told them.
function welcomeUser(token, user) {
    api.setToken(token);
    localStorage.setItem("user_email", user.email);
    setState("user", user);
    setState("avatar", null);
    refreshUserArea();
    toast(t("Login successful"));
    loadUser();
}

// Answers whether somebody is signed in now; a failure shows below the field.
async function signInWithBrowser(button, fieldId) {
    const { provider } = button.dataset;
    const endWork = startWork(button, "Waiting for browser authorization…");
    try {
        const answer = await host.invoke("oauth_login", { provider });
        if (hasToken(answer) && answer.success !== false) {
            welcomeUser(answer.token, { email: answer.email });
            return true;
        }
        showFieldError(fieldId, translatedError(answer) ?? t("Third-party sign-in failed"));
    } catch (error) {
        showFieldError(fieldId, displayError(error, t("Third-party sign-in failed")));
    } finally {
        endWork();
    }
    return false;
}

// --- In place of a page: for what needs an account ---

// Answers whether somebody is signed in now. The page behind it stays as it is.
function requireLogin() {
    if (api.token) return Promise.resolve(true);
    return new Promise((resolve) => {
        let isSignedIn = false;
        const dialog = createModal({
            title: t("Login"),
            body: html`
                <p class="form-group">${t("This feature requires an account")}</p>
                <form id="gate-login" data-action="signIn" novalidate>
                    ${textField({ id: "gate-login-email", label: t("Email"), attributes: html`type="email" autocomplete="username"` })}
                    ${passwordField({
                        id: "gate-login-password",
                        label: t("Password"),
                        errorId: "gate-login-error",
                        attributes: html`autocomplete="current-password"`,
                        placeholder: t("Enter your password"),
                    })}
                </form>
                ${otherWaysIn()}
                <p>${t("No account?")} <button type="button" class="link" id="gateRegisterLink" data-action="register">
                    ${t("Register")}</button></p>`,
            footer: html`<button type="submit" form="gate-login" class="btn btn-primary" id="gateLoginBtn">${t("Login")}</button>`,
            size: "small",
            closeOnOverlay: false,
            onClose: () => resolve(isSignedIn),
        });
        const finish = () => {
            ProjectConfigForm.unlock();
            isSignedIn = true;
            dialog.close();
        };
        onActions(dialog.modal, {
            reveal: revealPassword,
            forgot: openForgotPasswordModal,
            oauth: async (button) => (await signInWithBrowser(button, "gate-login-password")) && finish(),
            register: () => {
                comeBackAfterLogin(document.getElementById("gate-login-email").value);
                dialog.forceClose();
                router.navigate("/register");
            },
            signIn: async () => {
                if (!hasCredentials("gate-login-email", "gate-login-password")) return;
                const endWork = startWork(document.getElementById("gateLoginBtn"), "Logging in...");
                try {
                    await signIn("gate-login-email", "gate-login-password");
                    finish();
                } catch (error) {
                    showFieldError("gate-login-password", displayError(error));
                }
                endWork();
            },
        });
    });
}

// --- Forgotten password: first the address, then the code that was sent there with a new password ---

let forgotPasswordDialog = null;

function openForgotPasswordModal() {
    const dialog = createModal({
        title: t("Forgot Password"),
        body: html`
            <form id="resetForm" data-action="reset" novalidate>
                ${textField({ id: "resetEmail", label: t("Email"), attributes: html`type="email" autocomplete="username"` })}
                <div id="resetStep2" hidden>
                    ${textField({
                        id: "resetCode",
                        label: t("Verification Code"),
                        attributes: html`maxlength="6" autocomplete="one-time-code"`,
                        placeholder: t("Please enter the verification code sent to your email"),
                        beside: html`<button type="button" class="btn btn-secondary" id="resendCodeBtn" data-action="resend">
                            ${t("Resend")}</button>`,
                        below: html`<p class="form-help">${t("Verification code is valid for 5 minutes")}</p>`,
                    })}
                    ${passwordField({ id: "resetNewPwd", label: t("New Password"), placeholder: t(PASSWORD_HINT) })}
                    ${passwordField({
                        id: "resetNewPwdConfirm",
                        label: t("Confirm New Password"),
                        errorId: "resetConfirmError",
                        placeholder: t("Please re-enter new password"),
                    })}
                </div>
            </form>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="submit" form="resetForm" class="btn btn-primary" id="resetSubmitBtn">${t("Next")}</button>`,
        closeOnOverlay: false,
        onClose: () => (forgotPasswordDialog = null),
    });
    forgotPasswordDialog = dialog;
    dialog.overlay.addEventListener("mousedown", ({ target }) => {
        if (target === dialog.overlay && !document.getElementById("resetEmail").value) dialog.close();
    });
    onActions(dialog.modal, { reveal: revealPassword, resend: handleResendResetCode, reset: handleResetPassword });
}

function closeForgotPasswordModal() {
    forgotPasswordDialog?.close();
}

async function handleResetPassword() {
    const isFirstStep = document.getElementById("resetStep2").hidden;
    if (!(isFirstStep ? showFieldProblems({ resetEmail: emailProblem("resetEmail") }) : hasNewPassword())) return;
    const endWork = startWork(document.getElementById("resetSubmitBtn"), "Submitting...");
    const isDone = await (isFirstStep ? sendResetCode() : resetPassword());
    endWork();
    if (!isDone || !forgotPasswordDialog) return;
    if (isFirstStep) showSecondResetStep();
    else closeForgotPasswordModal();
}

function showSecondResetStep() {
    document.getElementById("resetStep2").hidden = false;
    document.getElementById("resetSubmitBtn").textContent = t("Reset");
    document.getElementById("resetEmail").readOnly = true; // the code is for this address
    document.getElementById("resetCode").focus();
    startCountdown(document.getElementById("resendCodeBtn"));
}

async function sendResetCode() {
    try {
        await api.post("/auth/request-verification-code", { email: document.getElementById("resetEmail").value.trim() });
    } catch (error) {
        const reason = isTooFrequent(error) ? t("Too many requests, please try again later") : displayError(error, t("Failed to send"));
        showFieldError("resetEmail", reason);
        return false;
    }
    toast(t("Verification code sent, please check your email"), "info");
    return true;
}

async function handleResendResetCode(button) {
    const endCountdown = startCountdown(button);
    if (!(await sendResetCode())) endCountdown();
}

function hasNewPassword() {
    const value = (id) => document.getElementById(id).value;
    return showFieldProblems({
        resetCode: value("resetCode").trim() ? null : "Please enter verification code",
        resetNewPwd: passwordProblemOf(value("resetNewPwd"), "Please enter new password"),
        resetNewPwdConfirm: repetitionProblem(
            value("resetNewPwd"),
            value("resetNewPwdConfirm"),
            "Please confirm new password",
        ),
    });
}

async function resetPassword() {
    const value = (id) => document.getElementById(id).value;
    try {
        await api.post("/auth/reset-password", {
            email: value("resetEmail").trim(),
            code: value("resetCode").trim(),
            new_password: value("resetNewPwd"),
        });
    } catch (error) {
        showResetFailure(error);
        return false;
    }
    toast(t("Password reset successfully, please login with new password"));
    // The service has ended every earlier sign-in of the account.
    api.post("/user/logout").catch(() => {});
    forgetUser();
    return true;
}

function showResetFailure(error) {
    const text = refusalWords(error);
    if (/incorrect|invalid.*code|code.*invalid/i.test(text)) showFieldError("resetCode", t("Incorrect verification code"));
    else if (/expired|not found/i.test(text)) showFieldError("resetCode", t("Verification code not found or expired"));
    else if (/length|complexity|at least/i.test(text)) showFieldError("resetNewPwd", t(WEAK_PASSWORD));
    else showErrorModal(t("Failed to reset password"), displayError(error));
}
