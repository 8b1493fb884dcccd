#pragma once

#include <cstdint>

/// The number by which scripts know the user's first language. 43 stands for all other languages.
int32_t GetSystemLanguage();
