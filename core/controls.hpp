// What tests ask of this core beyond its services.
#pragma once

extern "C" {

// Refuses memory to the request with this number, counted from 1 for the next one, and to count - 1 after it.
void orx_core_refuse_memory(int request, int count);

// Requests for memory since the last call of orx_core_refuse_memory, and blocks handed out and not yet released.
int orx_core_memory_requests();
int orx_core_live_blocks();

// Lets a call of the transform interface fail: the one with this number, counted from 1 for the next one.
void orx_core_fail_transform(int call);

// Hands reports to a listener, instead of the error output: refused memory with position 0, else a wrong argument.
void orx_core_listen(void (*listener)(const char* routine, int position));

// Lets a function make the kernels of generated GEMMs: it answers a kernel for the problem of the handle, or null for
// none. This core has no generator of its own.
void orx_core_generate_kernels(void* (*generate)(const void* handle));
}
