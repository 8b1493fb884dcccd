#pragma once

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

/// What the JPG library does when it can't go on: it jumps to where `jump` was set, in a function without objects that
/// need a destructor. Its warnings are dropped.
struct JPGErrors
{
    jpeg_error_mgr manager; // comes first: the library knows only its address
    jmp_buf jump;

    explicit JPGErrors(void (*onError)(j_common_ptr))
    {
        jpeg_std_error(&manager);
        manager.error_exit = onError;
        manager.output_message = [](j_common_ptr) {};
    }

    [[noreturn]] static void Jump(j_common_ptr jpg) { longjmp(reinterpret_cast<JPGErrors*>(jpg->err)->jump, 1); }
};
