/*
 * Declares the query for the user's home folder path.
 */
#pragma once

#include "Runtime/Core/String.h"

core::string GetUserHomeFolder();
