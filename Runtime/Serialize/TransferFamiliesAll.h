#pragma once

// Include it in source files that run a routine with every family.

#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/SafeBinaryRead.h"
#include "Runtime/Serialize/StreamedBinaryRead.h"
#include "Runtime/Serialize/StreamedBinaryWrite.h"
#include "Runtime/Serialize/TypeTreeGenerator.h"
