// Messages of the desktop, shown whether or not our window is.
#pragma once

#include <string>

#include "base/result.h"

enum class NotificationKind { Info, Warning, Error, Success };

// Fails where no desktop shows notifications.
Result<> send_os_notification(const std::string& title, const std::string& text, NotificationKind kind);
