// The button in the header that opens the feedback dialog.

document.addEventListener("DOMContentLoaded", () => {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "btn btn-ghost btn-square-md feedback-button";
    button.dataset.i18nTitle = "Report Issue";
    button.title = t("Report Issue");
    fill(button, icon("feedback", 18));
    button.addEventListener("click", () => openFeedbackDialog());
    document.querySelector(".main-header__actions").prepend(button);
});
