// This host lies in another folder than the layer and imports neither it nor the core.
#include <gtest/gtest.h>
#include <windows.h>

#include <delayimp.h>  // needs the one above

#include <filesystem>

extern "C" PfnDliHook __pfnDliNotifyHook2;  // the layer's hook, linked in for the second test

namespace {

namespace fs = std::filesystem;

fs::path file_of(HMODULE module) {
    wchar_t path[MAX_PATH] = {};
    GetModuleFileNameW(module, path, MAX_PATH);
    return path;
}

template <class F> F* function(HMODULE module, const char* name) {
    return reinterpret_cast<F*>(reinterpret_cast<void*>(GetProcAddress(module, name)));
}

const fs::path own_folder = file_of(nullptr).parent_path();

TEST(DelayLoad, CoreComesWithTheFirstCallAndFromTheFolderOfTheLayer) {
    fs::path layer_folder = own_folder.parent_path();
    HMODULE layer = LoadLibraryW((layer_folder / "orx_avx512.2.dll").c_str());
    ASSERT_TRUE(layer);
    EXPECT_EQ(function<int()>(layer, "dll_cpu_version")(), 9);

    auto forwarder = function<int(void*)>(layer, "orx_conv_avx512_DeleteTask");
    EXPECT_FALSE(GetModuleHandleW(L"orx_core.2.dll"));
    EXPECT_EQ(forwarder(nullptr), -5);  // a missing argument
    EXPECT_TRUE(fs::equivalent(file_of(GetModuleHandleW(L"orx_core.2.dll")), layer_folder / "orx_core.2.dll"));
}

fs::path found(const char* name, unsigned notification = dliNotePreLoadLibrary) {
    DelayLoadInfo info = {};
    info.szDll = name;
    auto module = reinterpret_cast<HMODULE>(__pfnDliNotifyHook2(notification, &info));
    return module ? file_of(module) : fs::path();
}

TEST(DelayLoad, HookKnowsTheFoldersOfTheProduct) {
    fs::path library = own_folder.parent_path() / "orx_core.2.dll", threads = own_folder / "../kwt/vc14";
    auto copy_to = [&](const fs::path& copy) {
        fs::create_directories(copy.parent_path());
        fs::remove(copy);
        fs::copy_file(library, copy);
    };
    copy_to(own_folder / "orx_one.dll");
    copy_to(threads / "kwt12.dll");
    copy_to(own_folder / "libqvrt5md.dll");

    EXPECT_TRUE(fs::equivalent(found("orx_one.dll"), own_folder / "orx_one.dll"));
    EXPECT_TRUE(fs::equivalent(found("kwt12.dll"), threads / "kwt12.dll"));
    EXPECT_TRUE(fs::equivalent(found("kwt12.dll"), threads / "kwt12.dll"));               // already loaded
    EXPECT_TRUE(fs::equivalent(found("libqvrt5md.dll"), own_folder / "libqvrt5md.dll"));  // no sibling folder has it
    EXPECT_EQ(found("orx_missing.dll"), "");
    EXPECT_EQ(found("ORX_one.dll"), "");
    EXPECT_EQ(found("kernel32.dll"), "");
    EXPECT_EQ(found(nullptr), "");
    EXPECT_EQ(found("orx_one.dll", dliNotePreGetProcAddress), "");
}

}  // namespace
