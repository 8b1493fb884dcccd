#pragma once

#include <cstdint>

/// The user's first language, by the number that scripts know it by. 43: none of these.
int32_t GetSystemLanguage();
