add_executable(vfs_bench vfs_bench.cpp)
target_link_libraries(vfs_bench PRIVATE orva_vfs)
